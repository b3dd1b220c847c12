/** Who needs each shared subscription. A holder counts once, however often it asks or lets go. */
export class Holders {
  private readonly holdersByName = new Map<string, Set<object>>();

  names(): string[] {
    return [...this.holdersByName.keys()];
  }

  add(name: string, holder: object): void {
    this.holdersByName.set(name, (this.holdersByName.get(name) ?? new Set<object>()).add(holder));
  }

  /** True when this was the last holder. */
  release(name: string, holder: object): boolean {
    const holders = this.holdersByName.get(name);
    if (!holders?.delete(holder) || holders.size > 0) return false;
    return this.holdersByName.delete(name);
  }
}
