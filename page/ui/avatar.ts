import { ChangeDetectionStrategy, Component, computed, input, linkedSignal } from '@angular/core';
import { chatbubbleOutline, peopleOutline, personOutline } from 'ionicons/icons';
import { Icon } from './icon';

const KIND_ICONS = { person: personOutline, group: peopleOutline, thread: chatbubbleOutline };

/** Records without a photo name one of these in its place. */
const PLACEHOLDER_PICTURE = /^\.?\/?assets\//;

/**
 * A photo; without one, or when it fails to load, a person's initials or the sign of a group or thread.
 * Its content is laid over it: a `vm-badge`, or `vm-avatar__presence`.
 */
@Component({
  selector: 'app-avatar',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { class: 'vm-avatar', '[class]': 'classes()', '[style.--hue]': 'hue()' },
  template: `
    @if (shownPicture(); as source) {
      <img alt="" draggable="false" [src]="source" (error)="shownPicture.set(undefined)" />
    } @else if (initials(); as text) {
      <span aria-hidden="true">{{ text }}</span>
    } @else {
      <app-icon [icon]="icon()" />
    }
    <ng-content />
  `,
})
export class Avatar {
  /** Gives the initials and the colour. */
  readonly name = input<string | null | undefined>('');
  readonly picture = input<string | null | undefined>();
  readonly kind = input<keyof typeof KIND_ICONS>('person');
  /** Data of the icon package, in place of the kind's own sign. */
  readonly sign = input<string>();
  /** 18, 28, 36, 64 and 200 px; without a size 42 px. */
  readonly size = input<'xs' | 'sm' | 'md' | 'lg' | 'xl'>();

  protected readonly shownPicture = linkedSignal(() => {
    const picture = this.picture();
    return picture && !PLACEHOLDER_PICTURE.test(picture) ? picture : undefined;
  });
  protected readonly initials = computed(() => (this.kind() === 'person' ? initialsOf(this.name() ?? '') : ''));
  protected readonly icon = computed(() => this.sign() ?? KIND_ICONS[this.kind()]);
  protected readonly hue = computed(() => hueOf(this.name() ?? ''));
  protected readonly classes = computed(() => [this.kind(), this.size()].filter(Boolean).map((name) => `vm-avatar--${name}`));
}

/** The first letters of the first two words; one letter in scripts without capitals, where two would read as a word. */
export function initialsOf(name: string): string {
  const letters = name.split(/\s+/).flatMap((word) => word.match(/\p{L}/u) ?? []);
  const hasCapitals = letters[0]?.toLowerCase() !== letters[0]?.toUpperCase();
  return letters
    .slice(0, hasCapitals ? 2 : 1)
    .join('')
    .toUpperCase();
}

function hueOf(name: string): number {
  return [...name].reduce((hue, letter) => (hue * 31 + (letter.codePointAt(0) ?? 0)) % 360, 0);
}
