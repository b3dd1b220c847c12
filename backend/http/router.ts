export type Method = 'GET' | 'POST' | 'PUT' | 'DELETE';
export type Params = Record<string, string>;

/** Finds what was registered for a path. Patterns name their variable parts: "/v2/group/:id". The first that fits wins. */
export class Router<Handler> {
  private readonly routes: { method: string; pattern: RegExp; handler: Handler }[] = [];

  add(method: Method, path: string, handler: Handler): void {
    const pattern = new RegExp(`^${path.replaceAll('.', '\\.').replace(/:(\w+)/g, '(?<$1>[^/]+)')}/?$`);
    this.routes.push({ method, pattern, handler });
  }

  find(method: string, path: string): { handler: Handler; params: Params } | undefined {
    for (const route of this.routes) {
      const match = route.method === method && route.pattern.exec(path);
      if (match) return { handler: route.handler, params: { ...match.groups } };
    }
    return undefined;
  }
}
