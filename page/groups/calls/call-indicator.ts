/*
 * Draws a button with the faces of connected people, which opens the list of their calls. The
 * calls come from CallContinuity, narrowed by groupId, and computed signals derive the faces, the
 * count and the spoken label from them, so a call event changes the button without further wiring.
 * The dialog gets the same groupId and so lists the calls counted here.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { headsetOutline } from 'ionicons/icons';
import { Avatar } from '@ui/avatar';
import { Icon } from '@ui/icon';
import { Overlays } from '@ui/overlays';
import { CallContinuity } from './call-continuity';
import { fitInto } from './call-rooms';
import { OngoingCallComponent } from './ongoing-call.component';

const FACES = 3;

/** Who is in a call: in one group's, or in any, with the number of calls. A press lists those calls. */
@Component({
  selector: 'app-call-indicator',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, Icon],
  styles: `
    :host {
      display: flex;
      flex: none;
    }
    .vm-button {
      gap: var(--vm-2);
      padding-inline: var(--vm-4);
      font: var(--vm-type-label);
      color: var(--vm-success);
      background: var(--vm-success-soft);
    }
    .vm-button:hover {
      color: var(--vm-text);
    }
    .is-in-row {
      height: 24px;
      padding-inline: var(--vm-3) var(--vm-2);
      border-radius: var(--vm-r-full);
    }
    .faces {
      display: flex;
    }
    .faces > * + * {
      margin-inline-start: -2px;
    }
    .others {
      z-index: 0;
      padding-inline: var(--vm-2);
      border-radius: var(--vm-r-full);
      font: var(--vm-type-caption);
      line-height: 18px;
      color: var(--vm-text-2);
      background: var(--vm-surface);
    }
  `,
  template: `
    <button
      class="vm-button"
      aria-haspopup="dialog"
      [class.is-in-row]="groupId()"
      [attr.aria-label]="label()"
      (click)="open($event)"
    >
      <app-icon class="vm-icon--sm" [icon]="headsetIcon" />
      <span class="faces">
        @for (person of faces().shown; track $index) {
          <app-avatar size="xs" [name]="person.fullName" [picture]="person.avatar" />
        }
        @if (faces().others; as others) {
          <span class="others">+{{ others }}</span>
        }
      </span>
      @if (!groupId()) {
        <span>{{ callCount() }}</span>
      }
    </button>
  `,
})
export class CallIndicator {
  /**
   * Left out or empty, it stands for all calls: callsOf then filters nothing, and the template
   * also shows the number of calls.
   */
  readonly groupId = input<string>();

  private readonly callContinuity = inject(CallContinuity);
  private readonly overlays = inject(Overlays);

  private readonly calls = computed(() => this.callContinuity.callsOf(this.groupId()));
  /**
   * Somebody connected in two calls is in here twice, so the template tracks the faces by index
   * and not by person.
   */
  private readonly connected = computed(() => this.calls().flatMap(({ connected }) => connected));

  protected readonly headsetIcon = headsetOutline;
  /**
   * Three people give three faces; with four, fitInto keeps two and the third place reads +2. When
   * others is 0 the template draws no number.
   */
  protected readonly faces = computed(() => fitInto(FACES, this.connected()));
  protected readonly callCount = computed(() => (this.calls().length === 1 ? '1 Call' : `${this.calls().length} Calls`));
  protected readonly label = computed(() => `${this.callCount()}, ${this.connected().length} connected`);

  /**
   * The click must not bubble, or a handler on an enclosing element would run as well.
   */
  protected open(event: Event): void {
    event.stopPropagation();
    const inputs = { groupId: this.groupId() };
    this.overlays.open(OngoingCallComponent, { id: 'ongoing-call-modal', ariaLabel: 'Calls', inputs });
  }
}
