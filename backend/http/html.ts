/** Markup that is safe to put into a page. */
export class Html {
  constructor(readonly text: string) {}
}

type Insert = string | number | Html | Html[];

/** A template whose inserted texts are escaped. */
export function html(parts: TemplateStringsArray, ...inserts: Insert[]): Html {
  return new Html(parts.reduce((text, part, index) => text + render(inserts[index - 1]) + part));
}

/** A whole page in the look that all pages of the back end share. */
export function page(title: string, content: Html, head = html``): Html {
  return html`<!doctype html>
    <html lang="en">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width" />
        <title>${title}</title>
        <link rel="icon" href="data:," />
        ${new Html(`<style>${STYLE}</style>`)} ${head}
      </head>
      <body>
        <main>
          <h1>${title}</h1>
          ${content}
        </main>
      </body>
    </html>`;
}

function render(insert: Insert): string {
  if (Array.isArray(insert)) return insert.map(render).join('');
  return insert instanceof Html ? insert.text : String(insert).replace(/[&<>"']/g, (mark) => `&#${mark.charCodeAt(0)};`);
}

const STYLE = `
  :root { color-scheme: light dark; --line: #8884; --accent: #4f5bd5; }
  body { margin: 0; padding: 10vh 16px; font: 15px/1.5 system-ui, sans-serif; background: light-dark(#f4f5f9, #14151a); }
  main { max-width: 480px; margin: auto; padding: 28px 32px; border-radius: 16px; background: light-dark(#fff, #1f2128); }
  h1 { margin: 0 0 8px; font-size: 22px; }
  h2 { margin: 28px 0 8px; font-size: 17px; }
  ul { margin: 16px 0 0; padding: 0; list-style: none; }
  li { display: flex; gap: 8px; align-items: center; padding: 12px 0; border-top: 1px solid var(--line); }
  li > :first-child { flex: 1; }
  form { display: flex; gap: 8px; }
  small { display: block; opacity: 0.7; }
  code { display: block; padding: 12px; border-radius: 8px; background: #8882; overflow-wrap: anywhere; user-select: all; }
  input, select { flex: 1; min-width: 0; padding: 7px 10px; border: 1px solid var(--line); border-radius: 8px; font: inherit; }
  button, .button { display: inline-block; padding: 8px 16px; border: 0; border-radius: 8px; background: var(--accent);
    color: #fff; font: inherit; text-decoration: none; white-space: nowrap; cursor: pointer; }
`;
