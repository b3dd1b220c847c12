import type { Deployment, Success } from '@core/records';

export class RestError extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

/** The REST API as a signed-in device calls it. Any status but 2xx is thrown as a `RestError`. */
export class RestClient {
  constructor(
    private readonly deployment: Deployment,
    private readonly accessToken: string,
  ) {}

  async request<Answer = unknown>(method: string, path: string, body?: object): Promise<Answer> {
    const base = path.startsWith('/helpers/') ? this.deployment.handlerApiBaseUrl : this.deployment.apiBaseUrl;
    const headers = { authorization: `Bearer ${this.accessToken}`, 'content-type': 'application/json' };
    const response = await fetch(base + path, { method, headers, body: body && JSON.stringify(body) });
    const answer: unknown = await response.json();
    if (!response.ok) throw new RestError(response.status, (answer as Error).message);
    return answer as Answer;
  }

  /** What lies under `success`. */
  async get<Answer>(path: string): Promise<Answer> {
    return (await this.request<Success<Answer>>('GET', path)).success;
  }

  /** Like `get`, with nothing for a 404. */
  async find<Answer>(path: string): Promise<Answer | undefined> {
    try {
      return await this.get<Answer>(path);
    } catch (error) {
      if (error instanceof RestError && error.status === 404) return undefined;
      throw error;
    }
  }
}
