import { ChangeDetectionStrategy, Component, ElementRef, inject, input, output } from '@angular/core';
import { closeOutline } from 'ionicons/icons';
import { IconButton } from '@ui/icon-button';

/** A chosen person, conversation or label. Its content stands before the text. */
@Component({
  selector: 'app-filter-chip',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [IconButton],
  host: { class: 'vm-chip vm-chip--field vm-chip--accent' },
  styles: ':host:has(app-avatar) { padding-inline-start: 5px; }',
  template: `
    <ng-content />
    <span class="vm-cut" dir="auto">{{ text() }}</span>
    <button [appIconButton]="'Remove ' + text()" [icon]="closeIcon" class="vm-icon-button--tiny" (click)="remove()"></button>
  `,
})
export class FilterChip {
  readonly text = input.required<string>();
  readonly removed = output();

  protected readonly closeIcon = closeOutline;
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  /** The focus stays in the chip's group. */
  protected remove(): void {
    this.element.closest('fieldset')?.focus();
    this.removed.emit();
  }
}
