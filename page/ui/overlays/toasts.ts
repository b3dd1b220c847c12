import { Overlay } from '@angular/cdk/overlay';
import { ComponentPortal } from '@angular/cdk/portal';
import { ChangeDetectionStrategy, Component, Injectable, inject, signal } from '@angular/core';
import { closeOutline } from 'ionicons/icons';
import { Icon } from '../icon';

/** A link at the end of a toast. Pressing it closes the toast. */
export interface ToastAction {
  label: string;
  run(): void;
}

interface Toast {
  readonly text: string;
  /** Without it the toast stays. */
  readonly durationMs?: number;
  readonly action?: ToastAction;
  /** With these the text is a file's name, and they stand below it. */
  readonly links?: readonly ToastAction[];
}

/** Leaves the composer and its Send button free. */
const BOTTOM = '128px';
const MAX_OPEN = 3;
const DEFAULT_DURATION_MS = 3000;

/** Short reports at the bottom right, the newest on top. */
@Injectable({ providedIn: 'root' })
export class Toasts {
  private readonly overlay = inject(Overlay);
  private list?: ToastList;

  /**
   * Shows plain text for a time, which stands still once the pointer moves over it. A fourth toast closes the oldest. The same
   * words never stand twice, unless each offers something to do.
   */
  presentToast(text: string, durationMs = DEFAULT_DURATION_MS, action?: ToastAction): void {
    this.list ??= this.attachList();
    if (!action) this.list.removeText(text);
    this.list.add({ text, durationMs, action });
  }

  /** Names a file, with a line of links below it and a cross that closes it. */
  presentFileToast(fileName: string, durationMs: number, links: readonly ToastAction[]): void {
    this.list ??= this.attachList();
    this.list.add({ text: fileName, durationMs, links });
  }

  /** Stays as long as what it offers can be done: until it is pressed, or the answer is called. */
  keep(text: string, action: ToastAction): () => void {
    const list = (this.list ??= this.attachList());
    const toast = { text, action };
    list.add(toast);
    return () => list.remove(toast);
  }

  /** Closes the toasts with this text before their time. */
  dismiss(text: string): void {
    this.list?.removeText(text);
  }

  private attachList(): ToastList {
    const overlay = this.overlay.create({ positionStrategy: this.overlay.position().global().bottom(BOTTOM).right('16px') });
    overlay.hostElement.style.zIndex = 'var(--vm-z-toast)';
    return overlay.attach(new ComponentPortal(ToastList)).instance;
  }
}

@Component({
  selector: 'app-toasts',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { class: 'vm-toasts', role: 'status', 'aria-live': 'polite' },
  template: `
    @for (toast of toasts(); track toast) {
      <div class="vm-toast" [class.vm-toast--file]="toast.links" (mousemove)="stopTimer(toast)" (mouseleave)="startTimer(toast)">
        @if (toast.links; as links) {
          <p class="vm-cut" dir="auto">{{ toast.text }}</p>
          @for (link of links; track link) {
            <button type="button" (click)="remove(toast); link.run()">{{ link.label }}</button>{{ $last ? '' : ' | ' }}
          }
          <button type="button" class="vm-toast__close" aria-label="Close" (click)="remove(toast)">
            <app-icon class="vm-icon--sm" [icon]="closeIcon" />
          </button>
        } @else {
          {{ toast.text }}
        }
        @if (toast.action; as action) {
          <button type="button" (click)="remove(toast); action.run()">{{ action.label }}</button>
        }
      </div>
    }
  `,
})
class ToastList {
  protected readonly closeIcon = closeOutline;
  protected readonly toasts = signal<readonly Toast[]>([]);
  private readonly timers = new Map<Toast, ReturnType<typeof setTimeout>>();

  add(toast: Toast): void {
    const passing = this.toasts().filter(({ durationMs }) => durationMs);
    for (const oldest of passing.slice(MAX_OPEN - 1)) this.remove(oldest);
    this.toasts.update((toasts) => [toast, ...toasts]);
    this.startTimer(toast);
  }

  removeText(text: string): void {
    for (const toast of this.toasts()) if (toast.text === text) this.remove(toast);
  }

  remove(toast: Toast): void {
    this.stopTimer(toast);
    this.toasts.update((toasts) => toasts.filter((other) => other !== toast));
  }

  protected startTimer(toast: Toast): void {
    this.stopTimer(toast);
    if (!toast.durationMs) return;
    const timer = setTimeout(() => this.remove(toast), toast.durationMs);
    this.timers.set(toast, timer);
  }

  protected stopTimer(toast: Toast): void {
    clearTimeout(this.timers.get(toast));
    this.timers.delete(toast);
  }
}
