// Runs inside a provider's page, beside the page's own scripts and out of their reach.

declare global {
  var trellanePage: ((order: PageOrder) => unknown) | undefined;
}

export type PageActions = typeof actions;

export interface PageOrder {
  name: keyof PageActions;
  values: unknown[];
  /** URL patterns of the pages on which it may be carried out. */
  pages: string[];
  /** A page that was busy for longer must not do any more what was given up. */
  until: number;
}

interface Control {
  element: HTMLElement;
  label: string;
}

const LONGEST_TEXT = 20_000;
const LONGEST_LABEL = 50;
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
    control.element.click();
    return { clicked: control.label };
  },
};

/** The page is checked where it is read: it may have moved on since anybody else looked. */
globalThis.trellanePage ??= ({ name, values, pages, until }) => {
  const isKnown = pages.some((page) => new URLPattern(page).test(location.href));
  if (!isKnown || Date.now() > until) return;
  return (actions[name] as (...values: unknown[]) => unknown)(...values);
};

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
  return plain(named).slice(0, LONGEST_LABEL);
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
