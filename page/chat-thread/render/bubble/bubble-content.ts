import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import type { RelayJson } from '@core/records';
import { Icon } from '@ui/icon';
import { Tooltip } from '@ui/tooltip';
import { summarizeContent } from './content-summary';

/** Names what a message holds besides its text: a file, a picture, a call, a note. */
@Component({
  selector: 'app-bubble-content',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, Tooltip],
  styles: `
    :host {
      display: contents;
    }
    .vm-file {
      grid-template-columns: auto minmax(0, 1fr);
      min-width: 170px;
      max-width: 340px;
      margin-bottom: var(--vm-2);
      cursor: default;
    }
    .vm-file__kind {
      color: var(--link);
      background: color-mix(in srgb, var(--link) 14%, transparent);
    }
    .unsupported-feature {
      max-width: none;
      font: var(--vm-type-small);
    }
  `,
  template: `
    @if (summary(); as content) {
      @switch (content.form) {
        @case ('call') {
          <span class="vm-call">{{ content.title }} <app-icon class="vm-icon--sm" [icon]="content.icon" /></span>
        }
        @case ('notice') {
          <div class="vm-file unsupported-feature"><app-icon [icon]="content.icon" />{{ content.title }}</div>
        }
        @case ('card') {
          <div class="vm-file">
            <span class="vm-file__kind"><app-icon [icon]="content.icon" /></span>
            <div class="vm-cut">
              <b class="vm-cut" dir="auto" [appTooltip]="content.title">{{ content.title }}</b>
              <small class="vm-cut">{{ content.detail }}</small>
            </div>
          </div>
        }
      }
    }
  `,
})
export class BubbleContent {
  readonly message = input.required<RelayJson>();

  protected readonly summary = computed(() => summarizeContent(this.message()));
}
