import { ChangeDetectionStrategy, Component, input } from '@angular/core';

/** One property in the note form: its name, and its values beside it. */
@Component({
  selector: 'app-note-row',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { role: 'group', '[attr.aria-label]': 'label()' },
  styles: `
    :host {
      display: grid;
      grid-template-columns: 96px minmax(0, 1fr);
      padding-block: 3px;
    }
    span {
      font: var(--vm-type-small);
      line-height: 28px;
      color: var(--vm-text-2);
    }
    div {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      gap: var(--vm-3);
    }
  `,
  template: '<span aria-hidden="true">{{ label() }}</span><div><ng-content /></div>',
})
export class NoteRow {
  readonly label = input.required<string>();
}
