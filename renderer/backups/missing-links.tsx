import { type CopyLink, copyRequests } from '../../shared/cloud/index.ts';
import { asActionsChange, ask, useRemote } from '../cloud/index.ts';
import { Alert, AlertDescription, Button, Failure } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { useOperation, useWorkspace } from '../window/index.ts';

const MOST_NAMED = 10;

interface MissingLinksProps {
  siteId: string;
  /** Of a copy on this computer; else those that the website's backups lack and nobody has accepted. */
  links?: readonly CopyLink[] | undefined;
}

/** Names the links that a copy of the website lacks. Those out of its account, or to nowhere, somebody accepts once. */
export function MissingLinks({ siteId, links }: MissingLinksProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  const place = { org: orgId, site: siteId };
  const { value, reload } = useRemote(copyRequests.links, place, asActionsChange);
  const { isBusy, failure, operate } = useOperation();
  const isAccepted = (link: CopyLink) =>
    value?.links.some(
      (known) => known.isAccepted && known.path === link.path && known.place === link.place,
    ) ?? true;
  const all = links ?? value?.links.map((link) => ({ ...link, isInside: false })) ?? [];
  const inside = all.filter((link) => link.isInside);
  const outside = all.filter((link) => !link.isInside && (links || !isAccepted(link)));
  const open = outside.filter((link) => !isAccepted(link));
  if (!inside.length && !outside.length) return null;

  const accept = () =>
    operate(async () => {
      const body = { links: open.map(({ path, place }) => ({ path, place })) };
      await ask(copyRequests.acceptLinks, { ...place, body });
      await reload();
    });
  return (
    <Alert role="note">
      <AlertDescription className="flex flex-col items-start gap-2">
        {outside.length > 0 && <Names text={t('websites.backupLinksOutside')} links={outside} />}
        {inside.length > 0 && <Names text={t('websites.backupLinksInside')} links={inside} />}
        {open.length > 0 && (
          <Button variant="outline" size="sm" disabled={isBusy} onClick={accept}>
            {t('websites.backupLinksAccept')}
          </Button>
        )}
        <Failure text={errorText(failure)} />
      </AlertDescription>
    </Alert>
  );
}

function Names({ text, links }: { text: string; links: readonly CopyLink[] }) {
  const t = useT();
  const others = links.length - MOST_NAMED;
  return (
    <div>
      <p>{text}</p>
      <ul>
        {links.slice(0, MOST_NAMED).map(({ path, place }) => (
          <li key={path} className="break-all">
            {path} → {place || '?'}
          </li>
        ))}
      </ul>
      {others > 0 && <p>{t('websites.backupLinksMore', { count: others })}</p>}
    </div>
  );
}
