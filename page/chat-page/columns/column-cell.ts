import { Directive, computed, inject, input } from '@angular/core';
import { type ChatColumn, ChatThreadInfoList, type ContentName, TOTAL_COLUMN_SIZE } from '@core/columns';

/** The place of one content of a column in the page's row. A click or Tab into it makes the column the enabled one. */
@Directive({
  selector: '[appColumnCell]',
  host: {
    class: 'app-column border-permanent',
    '[class.app-column--focus]': 'isFocused()',
    '[class.app-column--offscreen]': 'isOffscreen()',
    '[class.border-transition]': 'columns.isHighlighted(column())',
    '[style.width.%]': 'widthPercent()',
    '(click)': 'addFocus()',
    '(keyup.tab)': 'addFocus()',
    '(keyup.shift.tab)': 'addFocus()',
  },
})
export class ColumnCell {
  readonly column = input.required<ChatColumn>();
  readonly content = input<ContentName>('conversationInfo', { alias: 'appColumnCell' });

  protected readonly columns = inject(ChatThreadInfoList);

  protected readonly isFocused = computed(() => this.columns.isColumnFocused(this.column().key));
  protected readonly isOffscreen = computed(
    () => this.column()[this.content()]?.isHidden || (this.columns.isFocusModeActive() && !this.isFocused()),
  );

  /** Off screen a cell keeps its share: at no width its messages would wrap anew and the scroll place be lost. */
  protected readonly widthPercent = computed(() => {
    const share = this.columns.totalThreadColumnSize() / this.columns.columns().length;
    return (100 * (this.columns.sizeOf(this.column(), this.content()) || share)) / TOTAL_COLUMN_SIZE;
  });

  /** Goes by the column as it was drawn: the same click may have closed it, or enabled another. */
  protected addFocus(): void {
    if (this.column().isDisabled) this.columns.addFocusToColumn(this.column().key);
  }
}
