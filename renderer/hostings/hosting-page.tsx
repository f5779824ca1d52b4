/*
 * Looks up the hosting that the route names and hands it to ConnectionPanel, or says that it is
 * unavailable. The panel's key holds a count of visits, so being led here again starts the panel
 * afresh even for the same hosting.
 */
import { useState } from 'react';
import { editsWorkspace } from '../../shared/cloud/index.ts';
import { PageTop } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useNavigation, useWorkspace } from '../window/index.ts';
import { ConnectionPanel } from './connection-panel.tsx';

/** The page "hosting-connection": one hosting, for whoever may manage it. */
export function HostingPage() {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const { route, navigate } = useNavigation();
  const visit = useVisits(route);
  const hosting = data.hosting.find(({ id }) => id === route.hostingId);
  const mayManage = editsWorkspace(data);
  // An unknown hosting and a missing right get the same page, which does not tell them apart.
  if (!hosting || !mayManage)
    return (
      <div className="mx-auto max-w-240 p-6">
        <PageTop
          parent={
            <button type="button" onClick={() => navigate('hostings')}>
              {t('websites.HostingPageBackToHostings')}
            </button>
          }
          title={t('websites.HostingPageHostingUnavailable')}
          text={t('websites.HostingPageThisHostingIsNotAvailableTo')}
        />
      </div>
    );
  return (
    <ConnectionPanel
      key={`${orgId} ${hosting.id} ${visit}`}
      hosting={hosting}
      section={route.section}
    />
  );
}

/** Counts how often somebody was led here, also from the page itself. */
function useVisits(route: object): number {
  const [latest, setLatest] = useState({ route, count: 0 });
  // Setting state while rendering makes React render again at once, and the next pass finds the
  // same route, so it ends there. Routes are compared as objects: a new one with equal fields
  // still raises the count from 0 to 1, which changes the panel's key and drops its state.
  if (latest.route !== route) setLatest({ route, count: latest.count + 1 });
  return latest.count;
}
