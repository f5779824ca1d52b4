/*
 * Loads one skill with its releases and websites and lets a manager activate it, attach it,
 * configure it for one website or write a new version. The remote view is the source of what is
 * shown: a change goes out as a request and is followed by `refresh`, which reads the view again.
 * The website being configured is kept as an id alone and looked up in the latest view.
 * `SkillContents` draws versions and files and takes the list of websites as its children.
 */
import { useRef, useState } from 'react';
import {
  type SiteSkillBinding,
  type SkillPageView,
  skillRequests,
  type WorkflowSkill,
} from '../../shared/cloud/index.ts';
import { ask, useRemote } from '../cloud/index.ts';
import { Button, Failure, formatDateTime, Loading, PageTop, Section } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { Obstacle } from '../schedules/index.tsx';
import { thisComputer } from '../this-computer/index.ts';
import { tellSkillsChanged, useAi, useOperation } from '../window/index.ts';
import { cadenceWord } from './cadence-word.ts';
import { SkillContents } from './skill-contents.tsx';
import { SkillEditor } from './skill-editor.tsx';
import { SkillSource } from './skill-source.tsx';
import { WebsiteSkill } from './website-skill.tsx';

type SkillPageProps = {
  orgId: string;
  skillId: string;
  /** Shows this website's settings alone. */
  siteId?: string;
  /**
   * Without it the page has no link back to the list of skills.
   */
  onBack?: () => void;
};

/** What a skill says in each version, and how the websites use it. */
export function SkillPage(props: SkillPageProps) {
  const { orgId, skillId, siteId, onBack } = props;
  const t = useT();
  const { selection = null } = useAi();
  const place = { org: orgId, skill: skillId };
  // A given website narrows the request to its own page. `site` is passed either way, so that one
  // set of parameters serves both requests.
  const { value, error, reload } = useRemote(
    siteId ? skillRequests.pageOfWebsite : skillRequests.page,
    { ...place, site: siteId ?? '' },
  );
  const { isBusy, failure, operate: run } = useOperation();
  const [configuredId, setConfigured] = useState<string>();
  // Looked up on each render, so the dialog gets the newest binding after a reload and goes away
  // if its website is no longer in the view.
  const configured = value?.sites.find(({ id }) => id === configuredId);
  const [isEditing, setEditing] = useState(false);
  // The title of the website section. The button at the top only moves the focus there; the dialog
  // opens from a website's row.
  const websites = useRef<HTMLHeadingElement>(null);

  // Announces the change under the workspace's id, then reads this page again, so that it shows
  // what the cloud holds and not what was sent.
  async function refresh() {
    tellSkillsChanged(orgId);
    await reload();
  }

  // The refresh belongs to the operation, so the button stays disabled until the page has been
  // read again.
  const activate = () =>
    run(async () => {
      await ask(skillRequests.setActive, { ...place, body: { active: true } });
      await refresh();
    });

  // Attaches the skill to the websites that lack it, one request after another. They get the
  // current version, switched on, without parameters of their own and without a schedule. With
  // revisions 0, 3 and 0, the first and third website get a request and the second keeps its
  // settings. When a request fails the loop stops, and the websites before it stay attached.
  const attachToAll = ({ skill, sites }: SkillPageView) =>
    run(async () => {
      // The zone of this computer. It is sent along even though the cadence is off.
      const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone;
      const schedule = { cadence: 'off' as const, timezone };
      const settings = { enabled: true, parameters: {}, extraContext: '', autoAccept: false };
      // One body fits them all, because the loop only takes websites whose revision is 0 or
      // absent.
      const body = { revision: 0, version: skill.version, ...settings, schedule };
      try {
        // Websites marked `only_seen` are passed over here, just as the button in their row is
        // disabled.
        for (const { id, revision, only_seen } of sites)
          if (!revision && !only_seen)
            await ask(skillRequests.configure, { ...place, site: id, body });
      } finally {
        // Runs after a failure as well, since some websites may have been attached by then. The
        // error still reaches the operation and is shown.
        await refresh();
      }
    });

  // Until the view has arrived there are no websites and no right to manage, which keeps the
  // actions hidden.
  const { skill, sites = [], canManage = false } = value ?? {};
  // A workspace skill must be active before a website can be configured, while one that belongs to
  // a website needs no such step. The right to manage is needed in both cases.
  const mayConfigure = canManage && Boolean(skill?.active || skill?.site_id);
  // Used in both page tops, also while the skill loads or after an error, so the way back does not
  // depend on the request.
  const way = onBack && (
    <button type="button" onClick={onBack}>
      {t('actions.SkillPageSkills')}
    </button>
  );
  return (
    <div className="skill-screen">
      {skill ? (
        <PageTop
          parent={way}
          title={skill.name}
          text={[
            t(kindOf(skill)),
            `v${skill.package_version ?? skill.version}`,
            t(
              skill.active
                ? 'actions.SkillPageAvailableToWebsites'
                : 'actions.SkillPageNotInActiveSkills',
            ),
          ].join(' · ')}
        >
          {!skill.active && !skill.site_id && (
            <Button disabled={!canManage || isBusy} onClick={activate}>
              {t('actions.SkillPageAddToActiveSkills')}
            </Button>
          )}
          {mayConfigure && sites.length > 0 && (
            <Button onClick={() => websites.current?.focus()}>
              {t(
                sites.some(({ revision }) => revision > 0)
                  ? 'actions.SkillPageConfigureRunOnce'
                  : 'actions.SkillPageAttachSkill',
              )}
            </Button>
          )}
          {!skill.catalog_key && (
            <Button variant="outline" disabled={!canManage} onClick={() => setEditing(true)}>
              {t('actions.SkillPageCreateNewVersion')}
            </Button>
          )}
        </PageTop>
      ) : (
        <PageTop parent={way} title={t('actions.SkillPageSkills')} />
      )}
      <Failure text={failure} />
      <Failure text={error} retry={reload} />
      {!value && !error && <Loading>{t('actions.SkillPageLoadingSkill')}</Loading>}
      {value && skill && (
        <>
          <p>{skill.description}</p>
          {skill.site_id && !skill.catalog_key && (
            <SkillSource orgId={orgId} skill={skill} onChanged={refresh} />
          )}
          <SkillContents view={value}>
            <Section
              titleRef={websites}
              title={t(siteId ? 'actions.SkillPageWebsiteSettings' : 'actions.SkillPageWebsites')}
            >
              <p className="text-muted">{t('actions.SkillPageEachWebsiteKeepsItsOwnParameters')}</p>
              {!siteId && !skill.site_id && (
                <Button
                  variant="outline"
                  className="self-start"
                  disabled={isBusy || !canManage || !skill.active}
                  onClick={() => attachToAll(value)}
                >
                  {t('actions.SkillPageAttachToAllCurrentWebsites')}
                </Button>
              )}
              <ul className="action-rows">
                {sites.map((site) => (
                  <WebsiteRow
                    key={site.id}
                    site={site}
                    isShared={Boolean(skill.package_version)}
                    disabled={!mayConfigure || site.only_seen === true}
                    onConfigure={() => setConfigured(site.id)}
                  />
                ))}
              </ul>
            </Section>
          </SkillContents>
        </>
      )}
      {value && skill && configured && (
        <WebsiteSkill
          key={configured.id}
          orgId={orgId}
          selection={selection}
          skill={skill}
          binding={configured}
          releases={value.releases}
          onClose={() => setConfigured(undefined)}
          onSaved={() => {
            // Closes first and does not wait for the refresh, so the dialog is gone while the page
            // is still being read again.
            setConfigured(undefined);
            refresh();
          }}
        />
      )}
      {skill && isEditing && (
        <SkillEditor
          orgId={orgId}
          skill={skill}
          onClose={() => setEditing(false)}
          onSaved={() => {
            setEditing(false);
            refresh();
          }}
        />
      )}
    </div>
  );
}

/**
 * Gives a text key. The website is asked first, so a skill with both a website and a package
 * version counts as the website's; one with neither is the workspace's.
 */
function kindOf({ site_id, package_version }: WorkflowSkill) {
  if (site_id) return 'actions.SkillPageWebsiteSkill';
  return package_version ? 'actions.SkillPageBrightfenSkill' : 'actions.SkillPageWorkspaceSkill';
}

type WebsiteRowProps = {
  site: SiteSkillBinding;
  /** Every website has its newest version. */
  isShared: boolean;
  /**
   * True without the right to manage, for a workspace skill that is not active, and for a website
   * that is only seen.
   */
  disabled: boolean;
  onConfigure: () => void;
};

/**
 * Attachment, switch and schedule are told apart: a website can be attached but paused, or
 * attached without an active schedule, and then it reads as run once only. The next due time and
 * the obstacle need an active schedule with a due time and no error. With a schedule error they
 * are left out and the error is shown.
 */
function WebsiteRow({ site, isShared, disabled, onConfigure }: WebsiteRowProps) {
  const t = useT();
  // Revision 0 is a website without settings for this skill. It decides the version text and
  // whether the button speaks of attaching or configuring.
  const isAttached = site.revision > 0;
  const isScheduled = site.schedule_status === 'active';
  // Changes the words before the due time. It also brings the hint to run the skill here, provided
  // that the row is not disabled, `window.trellane` exists and this computer runs AI.
  const isAway = site.obstacle?.reason === 'away';
  // A synced version comes first: with 4 synced and 3 pinned, the line names 4. Without one the
  // pinned version is named, but not for a shared skill, whose websites are not held at a version.
  // When neither applies the value is falsy and the line is left out.
  const scheduled = site.synced_version
    ? t('actions.skillRunsSynced', { version: site.synced_version })
    : site.skill_version &&
      !isShared &&
      t('actions.skillRunsPinned', { version: site.skill_version });
  return (
    <li>
      <div className="min-w-0">
        <p className="text-strong">{site.name}</p>
        <p className="text-muted text-small">
          {isAttached
            ? `v${site.skill_version} · ${t(site.enabled ? 'actions.SkillPageActive' : 'actions.SkillPagePaused')}`
            : t('actions.SkillPageNotAttached')}
          {' · '}
          {isScheduled ? cadenceWord(site.cadence ?? '') : t('actions.SkillPageRunOnceOnly')}
          {isScheduled &&
            site.cadence === 'custom' &&
            t('common.SkillPageTemplate52', { value1: String(site.interval_hours) })}
        </p>
        {scheduled && <p className="text-muted text-small">{scheduled}</p>}
        {isScheduled && site.next_due && !site.schedule_error && (
          <>
            <p className="text-muted text-small">
              {t(isAway ? 'actions.projectSchedules10' : 'actions.SkillPageNextDue')}{' '}
              {formatDateTime(site.next_due)} {t('actions.SkillPageWaitsForAssignedDesktop')}
            </p>
            <Obstacle obstacle={site.obstacle ?? null} />
            {isAway && !disabled && window.trellane && thisComputer().runsAi && (
              <p className="text-muted text-small">{t('actions.skillRunHere')}</p>
            )}
          </>
        )}
        <Failure text={site.schedule_error} />
      </div>
      <Button variant="outline" size="sm" disabled={disabled} onClick={onConfigure}>
        {t(isAttached ? 'actions.SkillPageConfigureRunOnce' : 'actions.SkillPageAttachSkill')}
      </Button>
    </li>
  );
}
