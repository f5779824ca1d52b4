/*
 * Keeps a paged list of a website's Figma references in step with the service. Reading from the
 * start replaces the list, further pages are appended, and an addition reads the list again so
 * that order and total come from the service. A request that `add` makes may reject to its caller,
 * while other failures end up in `failure` and leave the rows as they are. A removed reference is
 * kept so that `undo` can add it again by its link.
 */
import { useRef, useState } from 'react';
import {
  connectorRequests,
  type FigmaReference,
  type FigmaReferencePage,
} from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { t } from '../language/index.ts';
import { useIsOpen, useLoad } from '../window/index.ts';

/** The designs of a website as far as they are shown, and what can be done with them. */
export function useFigmaReferences(place: { org: string; site: string }) {
  const [summary, setSummary] = useState<Omit<FigmaReferencePage, 'items'>>();
  const [items, setItems] = useState<readonly FigmaReference[]>([]);
  const [failure, setFailure] = useState('');
  const [notice, setNotice] = useState('');
  const [removed, setRemoved] = useState<FigmaReference>();
  const [isReading, setReading] = useState(false);
  /** How often a row was read anew after a conflict: it starts over then. */
  const [rebuilt, setRebuilt] = useState<Readonly<Record<string, number>>>({});
  /** Whoever presses twice removes one. */
  const removing = useRef(new Set<string>());
  const isOpen = useIsOpen();

  /** Whatever fails is said, and what is shown stays. */
  const attempt = async (work: () => Promise<void>): Promise<boolean> => {
    try {
      await work();
      return true;
    } catch (reason) {
      if (isOpen.current) setFailure((reason as Error).message);
      return false;
    }
  };
  const pageAfter = (reference: string | null) =>
    reference
      ? ask(connectorRequests.referencesAfter, { ...place, reference })
      : ask(connectorRequests.references, place);

  /** Shows the list from its beginning again, and as much of it as before. */
  const read = (atLeast: number) =>
    attempt(async () => {
      // Keyed by id, so an item that slips onto a later page during the reading still appears
      // once.
      const found = new Map<string, FigmaReference>();
      let page: FigmaReferencePage;
      let next: string | null = null;
      // Whole pages are read until there are enough rows: with 20 to a page and `atLeast` 25, it
      // stops after two pages with 40.
      do {
        page = await pageAfter(next);
        for (const item of page.items) found.set(item.id, item);
        next = page.next;
      } while (next && found.size < atLeast);
      if (!isOpen.current) return;
      const { items: _, ...rest } = page;
      // Set only once every page has arrived, so a failure on the second page leaves the old list
      // whole.
      setItems([...found.values()]);
      setSummary(rest);
      setFailure('');
    });
  useLoad(async () => void (await read(1)), `${place.org} ${place.site}`);

  const add = (link: string) => ask(connectorRequests.addReference, { ...place, body: { link } });

  return {
    ...{ summary, items, failure, notice, removed, rebuilt, isReading },
    readAgain: () => read(items.length),

    /** Fails with what is wrong with the link. */
    async add(link: string) {
      setNotice('');
      setRemoved(undefined);
      const { result } = await add(link);
      // One more than before makes room for the new row: with 5 shown, at least 6 are asked for.
      await read(items.length + 1);
      if (isOpen.current) setNotice(t(RESULTS[result]));
    },
    async showMore() {
      setReading(true);
      await attempt(async () => {
        // Without a next reference this asks for the first page again, and the filter below drops
        // the rows already shown.
        const { items: more, ...rest } = await pageAfter(summary?.next ?? null);
        setItems((shown) => [
          ...shown,
          ...more.filter(({ id }) => !shown.some((one) => one.id === id)),
        ]);
        setSummary(rest);
      });
      setReading(false);
    },
    async remove(reference: FigmaReference) {
      const { id } = reference;
      if (removing.current.has(id)) return;
      removing.current.add(id);
      await attempt(async () => {
        setNotice('');
        await ask(connectorRequests.removeReference, { ...place, reference: id });
        setItems((shown) => shown.filter((one) => one.id !== id));
        // The total is counted down here instead of being read again, and never falls below 0.
        setSummary((known) => known && { ...known, total: Math.max(known.total - 1, 0) });
        setRemoved(reference);
      });
      removing.current.delete(id);
    },
    async undo() {
      if (!removed) return;
      // Takes the offer away while the work runs. `removed` in this closure still holds the
      // reference, so it can be put back below if adding fails.
      setRemoved(undefined);
      const isBack = await attempt(async () => {
        await add(removed.url);
        // `read` catches its own failure, so a list that can't be read again does not count as a
        // failed undo.
        await read(items.length + 1);
        setNotice(t('connections.siteConnectorsFigmaRestored'));
      });
      if (!isBack) setRemoved(removed);
    },
    async rebuild(id: string, text: string) {
      setRemoved(undefined);
      setNotice(text);
      await read(items.length);
      // Counts up after the reading, from nothing to 1, then 2, so that the row starts over when
      // the new items are already set.
      setRebuilt((counts) => ({ ...counts, [id]: (counts[id] ?? 0) + 1 }));
    },
  };
}

const RESULTS = {
  added: 'connections.siteConnectorsFigmaAdded',
  restored: 'connections.siteConnectorsFigmaRestored',
  existing: 'connections.siteConnectorsFigmaExisting',
} as const;
