import { ChangeDetectionStrategy, Component, ElementRef, inject, input, output } from '@angular/core';
import { Icon } from '@ui/icon';
import { closeOutline } from 'ionicons/icons';

/** A chosen person, conversation or label. Its content stands before the text. */
@Component({
  selector: 'app-filter-chip',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { class: 'vm-chip vm-chip--field vm-chip--accent' },
  styles: ':host:has(app-avatar) { padding-inline-start: 5px; }',
  template: `
    <ng-content />
    <span class="vm-cut" dir="auto">{{ text() }}</span>
    <button type="button" class="vm-icon-button vm-icon-button--tiny" [attr.aria-label]="'Remove ' + text()" (click)="remove()">
      <app-icon [icon]="closeIcon" />
    </button>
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
