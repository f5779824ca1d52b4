import type { Mark, PageActions, PageOrder } from './page.ts';
import type { Provider } from './providers/index.ts';
import { Refusal } from './refusal.ts';

const LOADED_WITHIN = 5000;
const DONE_WITHIN = 10_000;

/** The tab in which a run works with its provider's pages. */
export class ProviderTab {
  readonly provider: Provider;
  /** What the run was announced with. */
  readonly begun: Readonly<Record<string, unknown>>;
  private id: number | undefined;
  /** A page of the account was seen: whoever was sent to another one is signed in by now. */
  private hasArrived = false;

  constructor(provider: Provider, begun: Record<string, unknown>) {
    this.provider = provider;
    this.begun = begun;
  }

  async open() {
    const { start } = this.provider;
    const tab = await chrome.tabs.create({ url: start }).catch(async () => {
      // The browser may run without a window.
      const window = await chrome.windows.create({ url: start });
      return window?.tabs?.[0];
    });
    this.id = tab?.id;
  }

  /** For a page that shows what nobody else may read. */
  async close() {
    if (this.id !== undefined) await chrome.tabs.remove(this.id).catch(() => {});
  }

  /** Lets the tab's page do something, if it is one that the provider names. */
  async act<Name extends keyof PageActions>(
    name: Name,
    ...values: Parameters<PageActions[Name]>
  ): Promise<NonNullable<Awaited<ReturnType<PageActions[Name]>>>> {
    const until = Date.now() + DONE_WITHIN;
    const { pages, signIn = [] } = this.provider;
    const target = { tabId: await this.loaded() };
    await chrome.scripting.executeScript({ target, files: ['page.js'] });
    const [answer] = await chrome.scripting.executeScript({
      target,
      // It runs inside the page, where it finds nothing of this file.
      func: (order: PageOrder) => globalThis.trellanePage?.(order),
      args: [{ name, values, pages, signIn, until }],
    });
    if (!answer?.result) throw new Error('The page cannot do this now.');
    return answer.result as NonNullable<Awaited<ReturnType<PageActions[Name]>>>;
  }

  /** How often each mark is on the page. */
  count = <Name extends string>(marks: Record<Name, Mark>) =>
    this.act('count', marks) as Promise<Record<Name, number>>;

  /**
   * Whether the person has to sign in. Providers lead there by addresses that nobody has listed: until a page of the
   * account was seen, every other one is taken for a part of the sign-in.
   */
  async asksToSignIn(): Promise<boolean> {
    const url = await this.address();
    const isOneOf = (pages: readonly string[] = []) =>
      pages.some((page) => new URLPattern(page).test(url));
    if (isOneOf(this.provider.signIn)) return true;
    this.hasArrived ||= isOneOf(this.provider.pages) && (await this.showsAccount());
    return !this.hasArrived;
  }

  private async showsAccount(): Promise<boolean> {
    const { account } = this.provider;
    return !account || Object.values(await this.count(account)).some((times) => times > 0);
  }

  async isAt(origin: string): Promise<boolean> {
    return (await this.address()).startsWith(`${origin}/`);
  }

  host = async (): Promise<string> => new URL(await this.address()).hostname;

  /** Empty for a page that the extension may not know. */
  private async address(): Promise<string> {
    return (await chrome.tabs.get(await this.loaded())).url ?? '';
  }

  private async loaded(): Promise<number> {
    if (!(await this.current())) {
      if (!this.provider.comesBack) throw new Refusal();
      await this.open();
    }
    const until = Date.now() + LOADED_WITHIN;
    for (;;) {
      const tab = await this.current();
      if (tab?.id === undefined) throw new Error('The person has closed the tab.');
      if (tab.status === 'complete' || Date.now() > until) return tab.id;
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
  }

  private async current() {
    return this.id === undefined ? undefined : chrome.tabs.get(this.id).catch(() => undefined);
  }
}
