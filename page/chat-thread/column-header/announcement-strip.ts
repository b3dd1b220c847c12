import { ChangeDetectionStrategy, Component, computed, type ElementRef, inject, viewChild } from '@angular/core';
import { elementWidth } from '@ui/element-width';
import { Icon } from '@ui/icon';
import { InfoTickerComponent } from '@ui/info-ticker/info-ticker.component';
import { Overlays } from '@ui/overlays';
import { megaphoneOutline } from 'ionicons/icons';
import { ColumnActions } from '../core';
import { ColumnPreferences } from '../navigation';
import { AnnouncementModalComponent } from './announcement-modal.component';
import { extractAnnouncementSegments, textMeasureOf } from './announcement-pieces';
import { HeaderItems } from './header-items';

/** A conversation's announcement above its messages, piece by piece; a click shows all of it. */
@Component({
  selector: 'app-announcement-strip',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, InfoTickerComponent],
  template: `
    <button
      type="button"
      class="floating-date-container announcement-sticky"
      [class]="preferences.isSplitView() ? 'ann-centered-multi' : 'ann-centered'"
      [attr.aria-label]="'Announcement: ' + items.announcementText()"
      (click)="openAnnouncement()"
    >
      <span class="ann-icon"><app-icon class="vm-icon--sm" [icon]="megaphone" /></span>
      <span #text class="ann-div-span" dir="auto">
        <velm-info-ticker
          [items]="pieces()"
          [active]="items.infoTickerActive()"
          [rotationInterval]="6200"
          [enableScrollForSingle]="false"
        />
      </span>
    </button>
  `,
  styles: `
    :host {
      display: contents;
    }
    .ann-div-span {
      flex: 1;
      min-width: 0;
      text-align: start;
    }
    velm-info-ticker {
      /* A piece may be this much wider than the room that it was cut for. */
      margin-inline-end: -12px;
      font: inherit;
      color: inherit;
    }
  `,
})
export class AnnouncementStrip {
  protected readonly items = inject(HeaderItems);
  protected readonly preferences = inject(ColumnPreferences);
  private readonly actions = inject(ColumnActions);
  private readonly overlays = inject(Overlays);

  private readonly text = viewChild<ElementRef<HTMLElement>>('text');
  private readonly width = elementWidth(this.text);
  /** Once for the element: asking for its font makes the browser lay the page out. */
  private readonly measure = computed(() => {
    const element = this.text()?.nativeElement;
    return element && textMeasureOf(element);
  });

  protected readonly megaphone = megaphoneOutline;
  protected readonly pieces = computed(() => {
    const [text, measure, width] = [this.items.announcementText(), this.measure(), this.width()];
    return measure && width > 0 ? extractAnnouncementSegments(text, width, measure) : [text];
  });

  protected openAnnouncement(): void {
    this.overlays.open(AnnouncementModalComponent, {
      id: 'announcement-modal',
      ariaLabel: 'Announcement',
      inputs: {
        text: this.items.announcement(),
        onClickAnnouncementMessage: (event: MouseEvent) => this.actions.onClickChatMessage(event),
      },
    });
  }
}
