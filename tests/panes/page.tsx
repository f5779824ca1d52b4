/*
 * Mounts WorkbenchPanes alone on a page, with the layout kept in one React state. What the panes
 * report through their callbacks is turned into the next layout by the layout functions and comes
 * back as a prop. Functions on window.page let a test change the website, the visibility and the
 * embedded chat from outside.
 */
import '../../renderer/look.css';
import { memo, useEffect, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { TooltipProvider } from '../../renderer/kit/index.ts';
import {
  changeView,
  closeTab,
  GENERAL,
  initialLayout,
  moveTab,
  newTab,
  openTab,
  resizeSplit,
  selectSite,
  selectTab,
  splitPane,
  type WorkbenchTab,
  type WorkbenchView,
} from '../../renderer/workbench/layout/index.ts';
import { type EmbeddedChat, WorkbenchPanes } from '../../renderer/workbench/panes/index.ts';

// The panes with surfaces that count: whatever starts a surface anew sets its count back.

const Content = memo(({ tab }: { tab: WorkbenchTab }) => {
  const [count, setCount] = useState(0);
  useEffect(() => {
    // The functional update lets the timer be set once per mount and still count on from the
    // latest value.
    const timer = setInterval(() => setCount((value) => value + 1), 100);
    return () => clearInterval(timer);
  }, []);
  return (
    <div data-content={tab.title}>
      <output>{count}</output>
      {Array.from({ length: 80 }, (_, line) => `${tab.title}, line ${line}`).map((text) => (
        <p key={text}>{text}</p>
      ))}
    </div>
  );
});

/**
 * The title doubles as chat id, so a test can embed a chat by the name on its tab.
 */
const named = (title: string): WorkbenchTab => ({
  ...newTab(GENERAL),
  title,
  chatId: title,
});

/**
 * Kept outside the component so that every render passes the same set.
 */
const running = new Set<string>();

function Page() {
  // Birch is opened after Ash and is therefore the selected tab at the start.
  const [layout, setLayout] = useState(() =>
    changeView(initialLayout(), GENERAL, (view) =>
      openTab(openTab(view, named('Ash')), named('Birch')),
    ),
  );
  const [visible, setVisible] = useState(true);
  const [embeddedChat, setEmbeddedChat] = useState<EmbeddedChat>();
  // Starts from the latest layout and the site selected in it, so changes made in quick succession
  // build on each other.
  const change = (update: (view: WorkbenchView) => WorkbenchView) =>
    setLayout((latest) => changeView(latest, latest.selectedSite, update));
  useEffect(() => {
    Object.assign(window, {
      page: {
        selectSite: (site: string) => setLayout((latest) => selectSite(latest, site)),
        setVisible,
        // The target is looked up at the time of the call. Without a chat id the embedding ends.
        embed: (chatId?: string) => {
          const target = document.getElementById('setup');
          setEmbeddedChat(chatId && target ? { chatId, target } : undefined);
        },
      },
    });
  }, []);
  return (
    <TooltipProvider delayDuration={350}>
      <div style={{ position: 'relative', height: 'calc(100% - 100px)' }}>
        <WorkbenchPanes
          layout={layout}
          visible={visible}
          embeddedChat={embeddedChat}
          runningTabs={running}
          onSelect={(paneId, tabId) => change((view) => selectTab(view, paneId, tabId))}
          onClose={(tab) => change((view) => closeTab(view, tab.id, tab.siteId))}
          onOpen={() => change((view) => openTab(view, newTab(layout.selectedSite)))}
          onSplit={(axis) => change((view) => splitPane(view, axis, layout.selectedSite))}
          onMove={(...move) => change((view) => moveTab(view, ...move))}
          onResize={(splitId, ratio) => change((view) => resizeSplit(view, splitId, ratio))}
          onToggleNavigation={() => {}}
          onToggleContext={() => {}}
          onCommand={() => {}}
          renderTab={(tab) => <Content tab={tab} />}
        />
      </div>
      <div id="setup" style={{ height: 100 }} />
    </TooltipProvider>
  );
}

const root = document.getElementById('root');
if (root) createRoot(root).render(<Page />);
