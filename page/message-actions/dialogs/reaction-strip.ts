import { ChangeDetectionStrategy, Component, type ElementRef, inject, viewChildren } from '@angular/core';
import { Icon } from '@ui/icon';
import { OverlayHandle } from '@ui/overlays';
import { addOutline } from 'ionicons/icons';

/** The five quick reactions. Closes with the chosen emoji, or with the role "more" when none of them will do. */
@Component({
  selector: 'app-reaction-strip',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: {
    class: 'reactions',
    role: 'toolbar',
    '(keydown.arrowleft)': 'moveFocus($event, -1)',
    '(keydown.arrowright)': 'moveFocus($event, 1)',
  },
  styles: ':host { margin: var(--vm-3) 0; color: var(--vm-text); }',
  template: `
    @for (emoji of quickReactions; track emoji) {
      <button #button type="button" class="emoji" (click)="handle.dismiss(emoji)">{{ emoji }}</button>
    }
    <button #button type="button" class="emoji" aria-label="More emoji" (click)="handle.dismiss(undefined, 'more')">
      <app-icon [icon]="moreIcon" />
    </button>
  `,
})
export class ReactionStrip {
  protected readonly handle = inject(OverlayHandle);
  private readonly buttons = viewChildren<ElementRef<HTMLElement>>('button');

  protected readonly quickReactions = ['👍', '❤️', '😀', '😥', '😲'];
  protected readonly moreIcon = addOutline;

  protected moveFocus(event: Event, step: number): void {
    event.preventDefault();
    const buttons = this.buttons().map(({ nativeElement }) => nativeElement);
    buttons.at((buttons.indexOf(event.target as HTMLElement) + step) % buttons.length)?.focus();
  }
}
