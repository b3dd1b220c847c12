import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { ShellBridge } from '@core/shell/shell-bridge';
import { isEmail, WEB_ADDRESS, webAddressOf } from '@ui/markdown/links';

/** A group's description as plain text, whose web addresses are links. */
@Component({
  selector: 'app-group-description',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '(click)': 'onHyperLink($event)' },
  styles: ':host { display: block; }',
  template: `
    @for (piece of pieces(); track $index) {
      @if (piece.address) {
        <a class="vm-link hyper-link" [href]="piece.address">{{ piece.text }}</a>
      } @else {
        <span>{{ piece.text }}</span>
      }
    }
  `,
})
export class GroupDescription {
  readonly text = input.required<string>();

  private readonly shellBridge = inject(ShellBridge);

  protected readonly pieces = computed(() =>
    this.text()
      .split(new RegExp(`(${WEB_ADDRESS.source})`, 'i'))
      .map((text, index) => ({ text, address: index % 2 ? webAddressOf(text) : null })),
  );

  /** What a click beside the links leads to: an e-mail address that comes first, or the only link. */
  private readonly mainAddress = computed(() => {
    const addresses = this.pieces().flatMap(({ text, address }) => address ?? mailAddressesIn(text));
    return addresses.length === 1 || addresses[0]?.startsWith('mailto:') ? addresses[0] : undefined;
  });

  protected onHyperLink(event: MouseEvent): void {
    event.preventDefault();
    const isSelecting = getSelection()?.isCollapsed === false;
    const address = (event.target as Element).closest('a')?.href ?? (isSelecting ? undefined : this.mainAddress());
    if (address) this.shellBridge.openInBrowser(address);
  }
}

function mailAddressesIn(text: string): string[] {
  return (text.match(/[\w.+-]+@[\w.-]*\w/g) ?? []).filter(isEmail).map((address) => `mailto:${address}`);
}
