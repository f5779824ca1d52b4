import { CirclePause } from 'lucide-react';
import {
  Badge,
  Empty,
  EmptyDescription,
  EmptyHeader,
  EmptyTitle,
  Table,
  TableBody,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
} from '../kit/index.ts';
import { uiLabel, useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';

/** What repeats in the workspace. It is planned in the app, whose computers carry it out. */
export function Schedules() {
  const t = useT();
  const { data } = useWorkspace();
  const siteNames = new Map(data.sites.map(({ id, name }) => [id, name]));
  const covered = (id: string) =>
    data.schedule_sites
      .filter(({ schedule_id }) => schedule_id === id)
      .map(({ site_id }) => siteNames.get(site_id) ?? t('common.WorkspacePanelsUnavailableWebsite'))
      .join(', ');
  return (
    <div className="mx-auto flex max-w-240 flex-col gap-4 p-6">
      <header>
        <h1 className="font-semibold text-strong text-title">{t('common.navigationSchedules')}</h1>
        <p className="text-muted">{t('common.WorkspacePanelsRecurringReviewsForOneWebsiteOr')}</p>
      </header>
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
                    {cadence} · {timezone}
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
        <Empty>
          <EmptyHeader>
            <EmptyTitle>{t('common.WorkspacePanelsNoSchedulesYet')}</EmptyTitle>
            <EmptyDescription>{t('common.WorkspacePanelsAddAWebsiteAndAReview')}</EmptyDescription>
          </EmptyHeader>
        </Empty>
      )}
    </div>
  );
}
