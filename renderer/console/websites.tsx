/*
 * Lists the workspace's websites in a table, with the way into each one's settings and a dialog
 * for adding another. The workspace data decides what shows: rows when there are sites, a notice
 * when `awaits_access` is set, and the empty state when neither holds. A row's button and a
 * finished add both end in `open`, which selects the website and moves to its settings. The
 * dialog's open and busy flags live in `Websites`, while `WebsiteRow` reads the workspace again
 * for the grants and hostings it needs.
 */
import { Globe } from 'lucide-react';
import { useState } from 'react';
import { editsWorkspace, type Website } from '../../shared/cloud/index.ts';
import { AddWebsite } from '../hostings/index.tsx';
import {
  Badge,
  Button,
  Empty,
  formatDate,
  Modal,
  PageTop,
  Table,
  TableBody,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
} from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { AwaitsAccess, healthBadgeVariant, healthLabel, websiteHealth } from '../websites/index.ts';
import { useNavigation, useSelectedWebsite, useWorkspace } from '../window/index.ts';

/** The workspace's websites, and the way to add one. */
export function Websites() {
  const t = useT();
  const { data } = useWorkspace();
  const { navigate } = useNavigation();
  const { selectWebsite } = useSelectedWebsite();
  const [isAdding, setAdding] = useState(false);
  // `AddWebsite` reports through this flag and the `Modal` around it reads it, so the state has to
  // sit above both.
  const [isBusy, setBusy] = useState(false);
  const mayEdit = editsWorkspace(data);
  // One element serves two places that never show together: the page top takes it when there are
  // sites or `awaits_access` is set, the empty state when neither is so. Someone who may not edit
  // still sees it, but disabled.
  const addButton = (
    <Button disabled={!mayEdit} onClick={() => setAdding(true)}>
      {t('common.WorkspacePanelsAddWebsite')}
    </Button>
  );

  // The settings page is opened without an id, so the selection made here is what says which
  // website is meant.
  function open(siteId: string) {
    selectWebsite(siteId);
    navigate('website-settings', 'connections');
  }

  return (
    <div className="mx-auto flex max-w-240 flex-col gap-4 p-6">
      <PageTop
        title={t('common.WorkspacePanelsYourWebsites')}
        text={t('common.WorkspacePanelsManageTheWebsitesYourTeamLooks')}
      >
        {(data.sites.length > 0 || data.awaits_access) && addButton}
      </PageTop>
      {data.awaits_access && <AwaitsAccess />}
      {data.sites.length > 0 && (
        <Table>
          <TableHeader>
            <TableRow>
              <TableHead>{t('common.WorkspacePanelsWebsite')}</TableHead>
              <TableHead>{t('common.WorkspacePanelsStatus')}</TableHead>
              <TableHead>
                <span className="sr-only">{t('common.WorkspacePanelsActions')}</span>
              </TableHead>
            </TableRow>
          </TableHeader>
          <TableBody>
            {data.sites.map((site) => (
              <WebsiteRow key={site.id} site={site} onOpen={() => open(site.id)} />
            ))}
          </TableBody>
        </Table>
      )}
      {!data.sites.length && !data.awaits_access && (
        <Empty
          icon={Globe}
          title={t('common.WorkspacePanelsAddYourFirstWebsite')}
          text={t('common.WorkspacePanelsConnectYourHostingThenChooseThe')}
        >
          {addButton}
        </Empty>
      )}
      {isAdding && (
        <Modal
          title={t('settings.AccountHomeAddAWebsite')}
          description={ownedCopy('Choose a connected hosting and a website.')}
          busy={isBusy}
          onClose={() => setAdding(false)}
        >
          <AddWebsite
            onBusy={setBusy}
            onCancel={() => setAdding(false)}
            onWebsite={(siteId, isFound) => {
              // The dialog closes whatever the outcome. Only a website reported as found is
              // opened; otherwise the person stays on the list.
              setAdding(false);
              if (isFound) open(siteId);
            }}
          />
        </Modal>
      )}
    </div>
  );
}

function WebsiteRow({ site, onOpen }: { site: Website; onOpen: () => void }) {
  const t = useT();
  const { data } = useWorkspace();
  const { id, name, url, verification, study_status, studied_at } = site;
  // Health is worked out from the site together with its own grant, matched by `site_id`. A site
  // without a grant passes `undefined` here, and the badge and the WordPress line below both
  // follow from the result.
  const health = websiteHealth(
    site,
    data.website_grants.find(({ site_id }) => site_id === id),
  );
  return (
    <TableRow>
      <TableCell>
        <p className="text-strong">{name}</p>
        <a href={url} target="_blank" rel="noreferrer" className="text-accent hover:underline">
          {url}
        </a>
        <p className="text-muted text-small">
          {data.hosting.find((hosting) => hosting.id === site.hosting_id)?.name}
        </p>
      </TableCell>
      <TableCell>
        <div className="flex flex-col items-start gap-1">
          <Badge variant={healthBadgeVariant(health)}>{healthLabel(health.label)}</Badge>
          {health.savedAccess && verification.wordpress && (
            <span className="text-muted text-small">WordPress {verification.wordpress}</span>
          )}
          {study_status === 'ready' && studied_at && (
            <span className="text-muted text-small">
              {t('common.WorkspacePanelsStudied')} {formatDate(studied_at)}
            </span>
          )}
        </div>
      </TableCell>
      <TableCell>
        <Button
          variant="outline"
          size="sm"
          aria-label={t('common.WorkspacePanelsSettingsForTemplate42', { value1: name })}
          onClick={onOpen}
        >
          {t('common.WorkspacePanelsSettings')}
        </Button>
      </TableCell>
    </TableRow>
  );
}
