import { ChangeDetectionStrategy, Component, computed, inject, input, type OnInit } from '@angular/core';
import { OverlayHandle } from '@ui/overlays';
import { alertText, AlertType } from './alert-type';
import { Countdown } from './countdown';
import { Question } from './question';

/** One of a few fixed messages. Its button, Enter and the end of its countdown close it with its type as data. */
@Component({
  selector: 'app-alert-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Question],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <app-question [heading]="text().title" [class]="type()" [right]="{ label: text().button ?? 'Ok' }" (rightPressed)="close()">
      <div role="alert">
        @for (line of text().lines; track $index) {
          <div [class.vm-cut]="fileName()">{{ line }}</div>
        }
      </div>
    </app-question>
  `,
})
export class AlertModalComponent implements OnInit {
  private readonly handle = inject(OverlayHandle);

  readonly type = input.required<AlertType>();
  readonly fileName = input('');
  /** Seconds until it closes by itself; 0 for never. */
  readonly retryTime = input(0);

  private readonly countdown = new Countdown(() => this.close());
  protected readonly text = computed(() => alertText(this.type(), this.fileName(), this.countdown.secondsLeft()));

  ngOnInit(): void {
    if (this.retryTime() > 0) this.countdown.restart(this.retryTime());
  }

  protected close(): void {
    void this.handle.dismiss(this.type());
  }
}
