import { arrowShortcutLabel } from '@core/columns';
import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { Avatar } from '@ui/avatar';
import { IconButton } from '@ui/icon-button';
import { InfoTickerComponent } from '@ui/info-ticker/info-ticker.component';
import { arrowBackOutline, returnUpBackOutline } from 'ionicons/icons';
import { ChatThreadState } from '../core';
import { ThreadReturn } from '../navigation';
import { HeaderItems } from './header-items';

/** The bar over a thread: whose it is, and the ways out of it. */
@Component({
  selector: 'app-thread-header',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, InfoTickerComponent, IconButton],
  host: { class: 'second-col-header' },
  template: `
    <div class="chat-thread-header-label">
      <h1 class="chat-thread-header-label__name vm-cut">{{ items.threadTitle() }}</h1>
      <div class="thread-header-row">
        <app-avatar
          size="xs"
          [kind]="state.isGroup() ? 'group' : 'person'"
          [name]="items.fullName()"
          [picture]="items.avatar()"
        />
        <velm-info-ticker [items]="items.infoItems()" [active]="items.infoTickerActive()" />
      </div>
    </div>
    <div class="chat-thread-header-buttons">
      @if (ways.shouldShowThreadBackToPreviousButton()) {
        <button
          [appIconButton]="labels.back"
          [icon]="icons.back"
          (click)="ways.navigateBackToPreviousThreadWithinModal(); $event.stopPropagation()"
        ></button>
      }
      <button
        [appIconButton]="labels.viewInChat"
        [icon]="icons.viewInChat"
        (click)="ways.backToPreviousThread(); $event.stopPropagation()"
      ></button>
    </div>
  `,
  styles: `
    .thread-header-row {
      display: grid;
      grid-template-columns: auto minmax(0, 1fr);
      align-items: center;
      gap: var(--vm-3);
    }
  `,
})
export class ThreadHeader {
  protected readonly state = inject(ChatThreadState);
  protected readonly items = inject(HeaderItems);
  protected readonly ways = inject(ThreadReturn);

  protected readonly icons = { back: arrowBackOutline, viewInChat: returnUpBackOutline };
  protected readonly labels = {
    back: `Go back to where you came from (${arrowShortcutLabel('Left')})`,
    viewInChat: `View this in its chat (${arrowShortcutLabel('Up')})`,
  };
}
