import { Directive, ElementRef, afterRenderEffect, computed, inject, input, untracked } from '@angular/core';
import { type ChatColumn, ChatThreadInfoList, type ContentName, TOTAL_COLUMN_SIZE, shows } from '@core/columns';
import { KeyboardOwner } from '@ui/keyboard';
import { ThreadViews } from '@core/state/thread-views';

/** The place of one content of a column in the page's row. A click or Tab into it makes the column the enabled one. */
@Directive({
  selector: '[appColumnCell]',
  host: {
    class: 'app-column border-permanent',
    '[class.app-column--focus]': 'isFocused()',
    '[class.app-column--offscreen]': 'isOffscreen()',
    '[class.app-column--covered]': 'isCovered()',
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
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly threadViews = inject(ThreadViews);

  protected readonly isFocused = computed(() => this.columns.isColumnFocused(this.column().key));
  /** A side panel stands in its place. */
  protected readonly isCovered = computed(() => !shows(this.column(), this.content()));
  protected readonly isOffscreen = computed(() => this.isCovered() || (this.columns.isFocusModeActive() && !this.isFocused()));

  /** Off screen a cell keeps its share: at no width its messages would wrap anew and the scroll place be lost. */
  protected readonly widthPercent = computed(() => {
    const share = this.columns.totalThreadColumnSize() / this.columns.columns().length;
    return (100 * (this.columns.sizeOf(this.column(), this.content()) || share)) / TOTAL_COLUMN_SIZE;
  });

  /** The column's key, while it is enabled and shows this cell but no editor, which would take the keyboard by itself. */
  private readonly keyboardClaim = computed(() => {
    const column = this.column();
    if (column.isDisabled || this.isCovered() || this.threadViews.floatingRoot()) return undefined;
    return shows(column, 'conversationInfo', 'threadInfo') ? undefined : column.key;
  });

  constructor() {
    const keyboard = inject(KeyboardOwner);
    const target = { place: this.element, isOpen: () => !!this.keyboardClaim(), take: () => this.focusBody() };
    keyboard.addTarget(target);
    afterRenderEffect(() => this.keyboardClaim() && untracked(() => keyboard.enter(target)));
  }

  /** Goes by the column as it was drawn: the same click may have closed it, or enabled another. */
  protected addFocus(): void {
    if (this.column().isDisabled) this.columns.addFocusToColumn(this.column().key);
  }

  /** A panel's body is its first element that takes the focus without being a tab stop. */
  private focusBody(): void {
    this.element.querySelector<HTMLElement>('[tabindex="-1"]')?.focus({ preventScroll: true });
  }
}
