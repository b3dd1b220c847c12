import { afterRenderEffect, ChangeDetectionStrategy, Component, computed, ElementRef, inject, input } from '@angular/core';
import { typesetFormulas } from '@ui/markdown/formulas';
import { linkifyMsg, toMessageHtml } from '@ui/markdown/message-html';
import { SafeHtmlPipe } from '@ui/markdown/safe-html.pipe';
import { Menus } from '@ui/overlays';
import { copyOutline } from 'ionicons/icons';
import { LoggerService } from '../logging/logger.service';
import type { MentionUsers } from '../records';
import { ShellBridge } from '../shell/shell-bridge';
import { UserState } from '../state/user-state';

/** Text that somebody wrote, as it is read: formatted, with names for its mentions and links that open outside. */
@Component({
  selector: 'app-message-text',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [SafeHtmlPipe],
  host: { '(click)': 'onClickChatMessage($event)' },
  template: '<div class="vm-text" dir="auto" [innerHTML]="html() | safeHtml"></div>',
})
export class MessageText {
  readonly text = input.required<string>();
  /** The names that the sender gave, for people who are unknown here. */
  readonly mentionUsers = input<MentionUsers>();
  /** False for the program's own lines, in which a star in a name is a star. */
  readonly isMarkdown = input(true);

  private readonly users = inject(UserState);
  private readonly shellBridge = inject(ShellBridge);
  private readonly menus = inject(Menus);
  private readonly loggerService = inject(LoggerService);

  protected readonly html = computed(() =>
    this.isMarkdown()
      ? toMessageHtml(this.text(), (id) => this.users.getMentionName(id, this.mentionUsers()))
      : linkifyMsg(this.text()),
  );

  constructor() {
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    afterRenderEffect(() => {
      if (!this.html().includes('class="formula"')) return;
      typesetFormulas(element).catch((error) => this.loggerService.error('MessageText: formulas could not be loaded', error));
    });
  }

  protected onClickChatMessage(event: MouseEvent): void {
    const target = event.target as Element;
    const [link, phoneNumber] = [target.closest('a'), target.closest('.phone-number')];
    if (link) {
      event.preventDefault();
      this.shellBridge.openInBrowser(link.href);
    } else if (phoneNumber) {
      this.offerNumber(phoneNumber).catch((error) => this.loggerService.warn('MessageText: the number was not copied', error));
    }
  }

  private async offerNumber(element: Element): Promise<void> {
    const number = await this.menus.choose(element, [{ label: 'Copy number', value: element.textContent, icon: copyOutline }]);
    if (number) await navigator.clipboard.writeText(number);
  }
}
