import type { TokenAnswer } from '@core/records';
import type { Switches } from '../control/switches';
import type { Device } from '../directory/accounts';
import { digestOf, randomSecret } from '../secrets';
import type { Store, Table } from '../store';

const MINUTE = 60_000;
const LIFE = {
  access: 12 * 60 * MINUTE,
  refresh: Infinity,
  /** For the acknowledgement channel; it has to outlive a run of the program. */
  counts: Infinity,
  /** From the sign-in page, for one machine and one use. */
  grant: 10 * MINUTE,
  /** Between a phone number and its code. */
  verify: 10 * MINUTE,
  /** For the teams' admin panel. */
  admin: 60 * MINUTE,
};

export type TokenKind = keyof typeof LIFE;

export interface Claims {
  linkId: string;
  userId?: string;
  machineId?: string;
  deviceType?: string;
  /** The digest of the refresh token that ends when this token is first used. */
  replaces?: string;
  isScripted?: boolean;
}

type Issued = Claims & { kind: TokenKind; issuedAt: number };

/** Every kind of token. Only their digests are kept. */
export class Tokens {
  private readonly issued: Table<Issued>;

  constructor(
    store: Store,
    private readonly switches: Switches,
  ) {
    this.issued = store.table('tokens');
    this.issued.deleteWhere((token) => token.isScripted || this.isExpired(token));
  }

  issue(kind: TokenKind, claims: Claims): string {
    const token = randomSecret();
    this.issued.set(digestOf(token), { ...claims, kind, issuedAt: Date.now() });
    return token;
  }

  /** The old refresh token serves until a new token has been used, so that a lost answer locks nobody out. */
  issuePair({ userId, linkId, isScripted }: Device, oldRefreshToken?: string): TokenAnswer {
    const claims = { userId, linkId, isScripted, replaces: oldRefreshToken && digestOf(oldRefreshToken) };
    return { access_token: this.issue('access', claims), refresh_token: this.issue('refresh', claims) };
  }

  /** Nothing for a token that is unknown, of another kind or expired. */
  find(kind: TokenKind, token: string): Claims | undefined {
    const found = this.issued.get(digestOf(token));
    if (found?.kind !== kind || this.isExpired(found)) return undefined;
    if (found.replaces) this.issued.delete(found.replaces);
    return found;
  }

  revoke(token: string): void {
    this.issued.delete(digestOf(token));
  }

  revokeAllOf(userId: string): void {
    this.issued.deleteWhere((token) => token.userId === userId);
  }

  private isExpired({ kind, issuedAt, isScripted }: Issued): boolean {
    if (isScripted) return false;
    const age = Date.now() - issuedAt;
    if (age > LIFE[kind]) return true;
    return kind === 'access' && this.switches.take('token-life', '', (seconds) => age >= seconds * 1000) !== undefined;
  }
}
