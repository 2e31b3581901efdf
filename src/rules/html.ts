/** Builds pages in which text can never become markup: whatever is put into a template is escaped unless it is `Html`. */

export class Html {
  constructor(readonly markup: string) {}
}

/** Null, undefined and false leave nothing. */
export type HtmlContent = Html | string | number | false | null | undefined | readonly HtmlContent[];

const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/** Attribute values must be in quotes. */
export function html(parts: TemplateStringsArray, ...values: HtmlContent[]): Html {
  return new Html(parts.reduce((markup, part, index) => markup + render(values[index - 1]) + part));
}

function render(content: HtmlContent): string {
  if (content === null || content === undefined || content === false) return '';
  if (content instanceof Html) return content.markup;
  if (typeof content === 'object') return content.map(render).join('');
  return escapeHtml(String(content));
}

function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => ENTITIES[character] ?? character);
}

/** Text that someone typed, isolated so that right-to-left and left-to-right words mix correctly. */
export function freeText(text: string): Html {
  return html`<span class="bidi-text" dir="auto">${text}</span>`;
}
