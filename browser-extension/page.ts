// Runs inside a provider's page, beside the page's own scripts and out of their reach.

declare global {
  var trellanePage: ((order: PageOrder) => unknown) | undefined;
}

export type PageActions = typeof actions;

export interface PageOrder {
  name: keyof PageActions;
  values: unknown[];
  /** URL patterns of the pages on which it may be carried out. */
  pages: readonly string[];
  /** Of those, the ones on which people sign in. Nothing is read there. */
  signIn: readonly string[];
  /** A page that was busy for longer must not do any more what was given up. */
  until: number;
}

/** What is meant on a page. Expressions ignore case; nothing that stands in a field leaves the page through them. */
export interface Mark {
  selector: string;
  /** Of what a control is called. */
  label?: string;
  /** Of all that it says. */
  text?: string;
  /** Of what stands in a field. */
  value?: string;
  /** Looked for only in this, which has to be there once. */
  within?: Mark;
}

interface Control {
  element: HTMLElement;
  label: string;
}

const LONGEST_TEXT = 20_000;
const LONGEST_LABEL = 200;
const MOST_CONTROLS = 999;
const CONTROLS =
  'a[href], button, input:not([type=hidden]), select, textarea, summary, [role=button], [role=link], [role=menuitem], [role=tab]';
/** What a person has written is theirs. */
const WRITTEN = 'input, select, textarea, [contenteditable], script, style, noscript';

let snapshot = '';
let controls: Control[] = [];

const actions = {
  /** What the page says and what can be pressed on it; never what stands in a field. */
  observe() {
    snapshot = crypto.randomUUID();
    controls = [...document.querySelectorAll<HTMLElement>(CONTROLS)]
      .filter(isShown)
      .slice(0, MOST_CONTROLS)
      .map((element) => ({ element, label: labelOf(element) }));
    return {
      snapshot,
      origin: location.origin,
      title: document.title,
      text: textOf(document.body).slice(0, LONGEST_TEXT),
      controls: controls.map(({ element, label }, index) => ({
        reference: String(index + 1),
        kind: element.getAttribute('role') ?? element.localName,
        label,
      })),
    };
  },

  /** Presses a control of the latest observation, unless it has changed since. */
  click(observed: string, reference: string) {
    const control = observed === snapshot ? controls[Number(reference) - 1] : undefined;
    if (!control || !isShown(control.element) || labelOf(control.element) !== control.label) return;
    pressElement(control.element);
    return { clicked: control.label };
  },

  /** How often each of the marks is there. */
  count: <Name extends string>(marks: Record<Name, Mark>) =>
    Object.fromEntries(
      Object.entries<Mark>(marks).map(([name, mark]) => [name, find(mark).length]),
    ) as Record<Name, number>,

  texts: (mark: Mark) => find(mark).map(textOf),

  /** Presses what is meant, where it is there once and all the rest is as often there as it should be. */
  press(control: Mark, expected: [Mark, number][] = []) {
    const [element, ...others] = find(control);
    const isExpected = expected.every(([mark, times]) => find(mark).length === times);
    if (!element || others.length || !isExpected || isOff(element)) return;
    pressElement(element);
    return true;
  },

  /** What stands in the one field or line that is meant. */
  read(mark: Mark) {
    const [element, ...others] = find(mark);
    return element && !others.length ? standingIn(element) : undefined;
  },

  labels: (mark: Mark) => find(mark).map(labelOf),

  /** Chooses the one option that is called like this. */
  choose(mark: Mark, label: string) {
    const [field, ...others] = find(mark);
    if (!(field instanceof HTMLSelectElement) || others.length || isOff(field)) return;
    const options = [...field.options].filter((option) => new RegExp(label, 'i').test(option.text));
    const [option] = options;
    if (!option || options.length > 1) return;
    field.value = option.value;
    tellChanged(field);
    return true;
  },

  /**
   * Asks the interface of the website that the page belongs to, in the page's own session, which the first folder of
   * its address names.
   */
  async ask(pages: string, path: string) {
    const [session] = /^\/cpsess\d+/.exec(location.pathname) ?? [];
    if (!session || !new URLPattern(pages).test(location.href)) return;
    const response = await fetch(`${session}/${path}`, { headers: { Accept: 'application/json' } });
    return response.ok ? await response.json() : undefined;
  },

  /** Writes into the one field that is meant, as a person would. */
  write(mark: Mark, value: string) {
    const [field, ...others] = find(mark);
    const isField = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
    if (!isField || others.length || isOff(field)) return;
    // The page's own framework may watch the property of its elements, and not of ours.
    const { prototype } =
      field instanceof HTMLInputElement ? HTMLInputElement : HTMLTextAreaElement;
    Object.getOwnPropertyDescriptor(prototype, 'value')?.set?.call(field, value);
    tellChanged(field);
    return field.value === value;
  },
};

/** The page is checked where it is read: it may have moved on since anybody else looked. */
globalThis.trellanePage ??= ({ name, values, pages, signIn, until }) => {
  const isOneOf = (known: readonly string[]) =>
    known.some((page) => new URLPattern(page).test(location.href));
  if (!isOneOf(pages) || isOneOf(signIn) || Date.now() > until) return;
  return (actions[name] as (...values: unknown[]) => unknown)(...values);
};

function find({ selector, label, text, value, within }: Mark): HTMLElement[] {
  const [place, ...others] = within ? find(within) : [document.documentElement];
  if (!place || others.length) return [];
  const fits = (expression: string | undefined, said: () => string) =>
    expression === undefined || new RegExp(expression, 'i').test(said());
  return [...place.querySelectorAll<HTMLElement>(selector)].filter(
    (element) =>
      isShown(element) &&
      fits(label, () => labelOf(element)) &&
      fits(text, () => textOf(element)) &&
      fits(value, () => standingIn(element)),
  );
}

const standingIn = (element: HTMLElement) =>
  'value' in element && typeof element.value === 'string'
    ? element.value
    : plain(element.textContent ?? '');

function pressElement(element: HTMLElement) {
  // A browser opens no further tab for a press that no person has made.
  if (element instanceof HTMLAnchorElement) element.target = '_self';
  element.click();
}

function tellChanged(field: HTMLElement) {
  for (const name of ['input', 'change']) field.dispatchEvent(new Event(name, { bubbles: true }));
}

const isOff = (element: HTMLElement) =>
  element.matches(':disabled, [aria-disabled=true], [readonly]');

const isShown = (element: HTMLElement) =>
  element.isConnected &&
  element.checkVisibility({ visibilityProperty: true, opacityProperty: true });

function labelOf(element: HTMLElement) {
  const [label] = (element as HTMLInputElement).labels ?? [];
  const named =
    element.getAttribute('aria-label') ||
    (label && textOf(label)) ||
    textOf(element) ||
    element.getAttribute('placeholder') ||
    element.title ||
    element.querySelector('img')?.alt ||
    (element.matches('input[type=submit], input[type=button]') && element.getAttribute('value')) ||
    '';
  const words = plain(named);
  // By its beginning alone nobody can tell what a control does.
  return words.length > LONGEST_LABEL ? `${words.slice(0, LONGEST_LABEL - 1)}…` : words;
}

function textOf(root: HTMLElement) {
  const words: string[] = [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const parent = node.parentElement;
    if (parent && !parent.closest(WRITTEN) && isShown(parent)) words.push(node.textContent ?? '');
  }
  return plain(words.join(' '));
}

const plain = (text: string) => text.replace(/\s+/g, ' ').trim();
