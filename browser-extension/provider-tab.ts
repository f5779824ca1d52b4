import type { PageActions } from './page.ts';
import type { Provider } from './providers/index.ts';

const LOADED_WITHIN = 5000;

/** The tab in which a run works with its provider's pages. */
export class ProviderTab {
  readonly provider: Provider;
  private id: number | undefined;

  constructor(provider: Provider) {
    this.provider = provider;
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

  /**
   * Lets the tab's page do something, if it is one that the provider names. A tab that the person has closed
   * is opened again.
   */
  async act<Name extends keyof PageActions>(
    name: Name,
    ...values: Parameters<PageActions[Name]>
  ): Promise<NonNullable<ReturnType<PageActions[Name]>>> {
    const tabId = await this.loaded();
    const target = { tabId };
    await chrome.scripting.executeScript({ target, files: ['page.js'] });
    const [answer] = await chrome.scripting.executeScript({
      target,
      // It runs inside the page, where it finds nothing of this file.
      func: (pages: string[], name: keyof PageActions, values: unknown[]) =>
        globalThis.trellanePage?.(pages, name, values),
      args: [this.provider.pages, name, values],
    });
    if (!answer?.result) throw new Error('The page cannot do this now.');
    return answer.result as NonNullable<ReturnType<PageActions[Name]>>;
  }

  private async loaded(): Promise<number> {
    const until = Date.now() + LOADED_WITHIN;
    for (;;) {
      const tab =
        this.id === undefined ? undefined : await chrome.tabs.get(this.id).catch(() => {});
      if (!tab) await this.open();
      else if (tab.status === 'complete' || Date.now() > until) return tab.id as number;
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
  }
}
