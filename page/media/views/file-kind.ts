/*
 * Draws the small tile that tells a file's type, worked out from its name alone: a coloured label,
 * or a plain document icon when the type has no label.
 */
import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import { getFileTypeIcon } from '@core/messages/file-icons';
import { Icon } from '@ui/icon';
import { documentOutline } from 'ionicons/icons';

/** The tile before a file's name. */
@Component({
  selector: 'app-file-kind',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { class: 'vm-file__kind', 'aria-hidden': 'true', '[style.--kind]': 'kind().colour' },
  styles: ':host { flex: none; user-select: none; }',
  template: `
    @if (kind().label; as label) {
      {{ label }}
    } @else {
      <app-icon [icon]="anyFile" />
    }
  `,
})
export class FileKind {
  readonly fileName = input.required<string>();

  protected readonly anyFile = documentOutline;
  /**
   * Feeds both the template and the host's --kind colour, so label and colour change together.
   */
  protected readonly kind = computed(() => getFileTypeIcon(this.fileName()));
}
