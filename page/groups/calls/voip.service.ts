import { inject, Injectable } from '@angular/core';
import { BackendApi } from '@account/backend-api';

/** The back end's call rooms. Failures reach the caller unchanged. */
@Injectable({ providedIn: 'root' })
export class VoipService {
  private readonly api = inject(BackendApi);

  inProgressRooms(): Promise<{ rooms?: unknown[] }> {
    return this.api.get('/voip/in-progress-rooms');
  }

  /** Opens a standing video room for a group, and answers the address that joins it. */
  async createRoom(groupId: string): Promise<string> {
    const body = { room_id: crypto.randomUUID(), call_type: 'video', huddle_push: true, group_id: groupId, always_on: true };
    const room = await this.api.post<{ web_url: string; web_password: string }>('/voip/web-create-room', body);
    return `${room.web_url}?code=${encodeURIComponent(room.web_password)}`;
  }
}
