import { inject, Injectable } from '@angular/core';
import { BackendApi } from '@account/backend-api';

@Injectable({ providedIn: 'root' })
export class InviteService {
  private readonly api = inject(BackendApi);

  /** Has the back end send a text message to a number with its "+". `response` is the JSON text of the SMS service's answer. */
  inviteToVelmora(phone: string): Promise<{ success?: boolean; response?: string }> {
    // The back end expects the plus as it is.
    return this.api.post(`/v2/invite/sms?phone=${encodeURIComponent(phone).replaceAll('%2B', '+')}`, {});
  }
}
