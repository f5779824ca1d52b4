/*
 * Frames every console page with the sidebar, a header, and the messages that concern the whole
 * window. The path in the address bar decides the section, and the store holds the workspace, so
 * the two have to change together. Moving between sections loads a new document, while a change of
 * workspace rewrites the address in place and lets the store render the page anew.
 */
import { Menu } from 'lucide-react';
import { useEffect, useState } from 'react';
import {
  Contained,
  Failure,
  IconButton,
  SaidAbove,
  Sheet,
  SheetContent,
  SheetDescription,
  SheetTitle,
} from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useMovedText, useStore, useWindowFailure, useWindowStore } from '../window/index.ts';
import { accountDestination, accountSection, addressInWorkspace, type Section } from './address.ts';
import { ConsoleContexts } from './console-contexts.tsx';
import { SectionContent } from './section-content.tsx';
import { NAVIGATION, Sidebar } from './sidebar.tsx';

/** The pages that stand below others, and have no entry of their own. */
const WITHIN: Partial<Record<Section, Section>> = {
  'website-settings': 'websites',
  'hosting-connection': 'hostings',
};

/**
 * Kept outside the component so that every render hands `SaidAbove` the same object.
 */
const saidHere = { isSaid: false, ask() {} };

/** What a signed-in person manages on the web. Work with AI stays in the desktop app. */
export function AccountHome({ onSignOut }: { onSignOut: () => void }) {
  const t = useT();
  const store = useWindowStore();
  const { refusal, orgId, workspaces } = useStore(store);
  const moved = useMovedText();
  const failure = useWindowFailure();
  const [isNavigating, setNavigating] = useState(false);
  // Read anew at each render, as no state holds the path. Something else has to cause a render
  // after the address is rewritten.
  const section = accountSection(window.location.pathname);
  // `website-settings` marks the Websites entry and takes its title, while `section` still picks
  // the page itself.
  const active = WITHIN[section] ?? section;
  // Once `WITHIN` is applied, `contact` is the one section without an entry in `NAVIGATION`, so
  // the fallback is its title.
  const title =
    NAVIGATION.find((entry) => entry.section === active)?.label ?? 'settings.AccountHomeContactUs';

  const name = t(title);
  // The cleanup puts the earlier title back before the next name is added. Without it, a change of
  // language would pile up names, as in `Sites · Websites · Trellane`.
  useEffect(() => {
    const { title: before } = document;
    document.title = `${name} · ${before}`;
    return () => {
      document.title = before;
    };
  }, [name]);

  useEffect(() => {
    // Tidies the address without a load or a new history entry. The section stays the same:
    // `/site-schedules` already rendered as the overview before it became `/account`.
    window.history.replaceState(null, '', accountDestination(window.location));
    document.documentElement.dataset.workbench = 'true';
    return () => {
      delete document.documentElement.dataset.workbench;
    };
  }, []);

  function chooseWorkspace(id: string) {
    if (id === orgId) return;
    // The address goes first, because the render that the store causes reads the path again. From
    // `/website-settings?workspace=w1&site=s1`, choosing `w2` gives `/websites?workspace=w2`, and
    // the list is shown instead of a website that `w2` does not know.
    window.history.replaceState(null, '', addressInWorkspace(window.location.href, id));
    store.selectWorkspace(id);
    store.refresh();
  }

  // One element drawn in two places: the fixed column on wide windows and the sheet on narrow
  // ones.
  const sidebar = <Sidebar active={active} onWorkspace={chooseWorkspace} onSignOut={onSignOut} />;
  return (
    <ConsoleContexts>
      <div className="grid h-full lg:grid-cols-[240px_1fr]">
        <aside
          aria-label={t('settings.AccountHomeWorkspaceNavigation')}
          className="hidden min-h-0 border-line border-r bg-side lg:block"
        >
          {sidebar}
        </aside>
        <div className="flex min-h-0 min-w-0 flex-col">
          <header className="flex items-center gap-3 border-line border-b px-4 py-2">
            <IconButton
              label={t('settings.AccountHomeOpenNavigation')}
              className="lg:hidden"
              onClick={() => setNavigating(true)}
            >
              <Menu />
            </IconButton>
            <span className="text-strong">{t(title)}</span>
            <span className="truncate text-muted">
              {workspaces.find(({ id }) => id === orgId)?.name}
            </span>
          </header>
          <main className="min-h-0 flex-1 overflow-auto [scrollbar-gutter:stable]">
            {failure.text && (
              <div className="mx-auto max-w-240 p-6 pb-0">
                <SaidAbove value={saidHere}>
                  <Failure
                    text={failure.text}
                    retry={failure.retry}
                    retryText={t('settings.AccountHomeRetryAccount')}
                  />
                </SaidAbove>
              </div>
            )}
            {refusal && (
              <div className="mx-auto max-w-240 p-6 pb-0">
                <Failure text={refusal} />
              </div>
            )}
            {moved && (
              <p role="status" className="mx-auto max-w-240 p-6 pb-0">
                {moved}
              </p>
            )}
            <Contained key={`${orgId} ${section}`}>
              <SectionContent section={section} title={t(title)} />
            </Contained>
          </main>
        </div>
      </div>
      <Sheet open={isNavigating} onOpenChange={setNavigating}>
        <SheetContent side="left" className="w-[min(320px,90vw)] p-0">
          <SheetTitle className="sr-only">{t('settings.AccountHomeAccountNavigation')}</SheetTitle>
          <SheetDescription className="sr-only">
            {t('settings.AccountHomeManageYourWorkspaceAndSharing')}
          </SheetDescription>
          {sidebar}
        </SheetContent>
      </Sheet>
    </ConsoleContexts>
  );
}
