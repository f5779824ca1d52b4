/*
 * Gives the app's shared pages their navigation and their selected website, both read from the
 * address bar. A page calls `navigate` or `openWebsiteChat`, the call becomes a console address,
 * and the browser loads it as a new document.
 */
import { type ReactNode, useMemo, useRef } from 'react';
import { readRoute } from '../routes/index.ts';
import {
  type Navigate,
  NavigationContext,
  SelectedWebsiteContext,
  useStore,
  useWindowStore,
} from '../window/index.ts';
import { sectionAddress } from './address.ts';

/** What the pages of the app find around them, here by addresses: every page is loaded on its own. */
export function ConsoleContexts({ children }: { children: ReactNode }) {
  const { orgId } = useStore(useWindowStore());
  const { href } = window.location;
  const site = new URL(href).searchParams.get('site') ?? undefined;
  // A ref, because `openWebsiteChat` selects and navigates in one go. With `s2`, `navigate`
  // already reads `s2` here, where state would still hold the old id until the next render.
  const selected = useRef(site);

  const navigation = useMemo(() => {
    const navigate: Navigate = (page, section, detail) => {
      // For a hosting, the second argument is its id and the third the section.
      const own =
        page === 'hosting-connection'
          ? { hosting: section, section: detail }
          : { site: page === 'website-settings' ? selected.current : undefined, section };
      window.location.assign(sectionAddress(page, orgId, own));
    };
    return { route: readRoute(new URL(href), false), navigate };
  }, [orgId, href]);

  const website = useMemo(() => {
    const selectWebsite = (id: string) => {
      selected.current = id;
    };
    return {
      selectedSiteId: site,
      selectWebsite,
      async openWebsiteChat(id: string) {
        selectWebsite(id);
        navigation.navigate('website-settings');
      },
    };
  }, [site, navigation]);

  return (
    <NavigationContext value={navigation}>
      <SelectedWebsiteContext value={website}>{children}</SelectedWebsiteContext>
    </NavigationContext>
  );
}
