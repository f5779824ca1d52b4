/*
 * Lists the workspace's schedules with the websites each one covers, and opens the dialog that
 * plans another. A plan needs a website and a review skill, and the page works out which is
 * lacking before it offers the button. The dialog refreshes the store after saving, which brings
 * the new row, and passes any leftover failure back to be shown here.
 */
import { CalendarClock, CirclePause } from 'lucide-react';
import { useState } from 'react';
import { editsWorkspace } from '../../shared/cloud/index.ts';
import {
  Badge,
  Button,
  Empty,
  Failure,
  PageTop,
  Table,
  TableBody,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
} from '../kit/index.ts';
import { uiLabel, useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';
import { sectionAddress } from './address.ts';
import { PlanReview } from './plan-review.tsx';

/** What repeats in the workspace. The app's computers carry it out, once somebody has chosen one there. */
export function Schedules() {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const [isPlanning, setPlanning] = useState(false);
  const [failure, setFailure] = useState('');
  const mayEdit = editsWorkspace(data);
  // A skill tied to one website is left out, since a plan may cover several.
  const reviews = data.skills.filter(({ kind, site_id }) => kind === 'review' && !site_id);
  const siteNames = new Map(data.sites.map(({ id, name }) => [id, name]));
  // Joins through `schedule_sites`, which holds one row for each pair of schedule and website. A
  // schedule with a website named Shop and one that `data.sites` does not hold gives Shop, then
  // the text for an unavailable website, so the second is not silently lost.
  const covered = (id: string) =>
    data.schedule_sites
      .filter(({ schedule_id }) => schedule_id === id)
      .map(({ site_id }) => siteNames.get(site_id) ?? t('common.WorkspacePanelsUnavailableWebsite'))
      .join(', ');
  // Names the first thing to be added, websites before skills: with neither, it is `websites`. The
  // value also serves as the page name in the link below, so it has to be a section that the
  // console knows.
  const missing = !data.sites.length ? 'websites' : !reviews.length ? 'library' : undefined;
  // Stands in the page heading when there are schedules and inside the empty text when there are
  // none, so it is there once in either case. It is disabled for those who may not edit and while
  // something is missing.
  const planButton = (
    <Button
      variant={missing ? 'outline' : 'default'}
      disabled={!mayEdit || missing !== undefined}
      onClick={() => {
        // A failure left by an earlier dialog would otherwise stay below the new one.
        setFailure('');
        setPlanning(true);
      }}
    >
      {t('common.WorkspacePanelsPlanASchedule')}
    </Button>
  );
  return (
    <div className="mx-auto flex max-w-240 flex-col gap-4 p-6">
      <PageTop
        title={t('common.navigationSchedules')}
        text={t('common.WorkspacePanelsRecurringReviewsForOneWebsiteOr')}
      >
        {data.schedules.length > 0 && planButton}
      </PageTop>
      <p className="flex items-center gap-2 text-muted">
        <CirclePause className="size-4" />
        {t('common.WorkspacePanelsSchedulesAreSavedPausedTheyNeed')}
      </p>
      {data.schedules.length ? (
        <Table>
          <TableHeader>
            <TableRow>
              <TableHead>{t('common.WorkspacePanelsReviewSchedule')}</TableHead>
              <TableHead>{t('common.WorkspacePanelsStatus')}</TableHead>
            </TableRow>
          </TableHeader>
          <TableBody>
            {data.schedules.map(({ id, name, cadence, timezone, status }) => (
              <TableRow key={id}>
                <TableCell>
                  <p className="text-strong">{name || t('common.WorkspacePanelsReview')}</p>
                  <p className="text-muted text-small first-letter:uppercase">
                    {uiLabel(cadence)} · {timezone}
                  </p>
                  <p className="text-muted text-small">{covered(id)}</p>
                </TableCell>
                <TableCell>
                  <Badge variant="outline">
                    {status === 'paused' && <CirclePause />}
                    {uiLabel(status)}
                  </Badge>
                </TableCell>
              </TableRow>
            ))}
          </TableBody>
        </Table>
      ) : (
        <Empty
          icon={CalendarClock}
          title={t('common.WorkspacePanelsNoSchedulesYet')}
          text={t('common.WorkspacePanelsAddAWebsiteAndAReview')}
        >
          {mayEdit && missing && (
            <Button asChild>
              <a href={sectionAddress(missing, orgId)}>
                {t(
                  missing === 'websites'
                    ? 'settings.AccountHomeAddAWebsite'
                    : 'common.navigationSkillLibrary',
                )}
              </a>
            </Button>
          )}
          {planButton}
        </Empty>
      )}
      <Failure text={failure} />
      {isPlanning && (
        <PlanReview
          skills={reviews}
          onClose={(left) => {
            // Takes the dialog away together with the failure text inside it. What should still be
            // read arrives as `left` and is shown below the table.
            setPlanning(false);
            setFailure(left);
          }}
        />
      )}
    </div>
  );
}
