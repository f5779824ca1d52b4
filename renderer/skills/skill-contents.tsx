/*
 * Draws one skill in two columns: the text and parameters of a chosen version on the left, the
 * pickers for file and version on the right. Two pieces of local state steer it. A click on a
 * version stores its number, from which the shown snapshot is worked out again on each render, and
 * a click on a file stores the path that is looked up in that snapshot. Publisher and recent tasks
 * come from the view itself and do not change with the version. What the caller passes as children
 * goes under the recent tasks.
 */
import { type ReactNode, useState } from 'react';
import type { SkillPageView, SkillRelease, WorkflowSkill } from '../../shared/cloud/index.ts';
import { Button, Failure, formatDate, formatDateTime, LongText, Section } from '../kit/index.ts';
import { uiLabel, useT } from '../language/index.ts';
import { useNavigation } from '../window/index.ts';

type SkillContentsProps = { view: SkillPageView; children: ReactNode };

/** The version and file that the person looks at, with what else is known of the skill. */
export function SkillContents({ view, children }: SkillContentsProps) {
  const { skill, releases, recentTasks } = view;
  const t = useT();
  const { navigate } = useNavigation();
  // Undefined until somebody picks a version, so the page starts with the skill itself and follows
  // it when a reload brings a newer one. A picked number stays through such a reload.
  const [version, setVersion] = useState<number>();
  // Kept when the version changes. A path that the other version lacks then gives no text, and the
  // section says that the file is not present.
  const [file, setFile] = useState('SKILL.md');
  // With releases 3 and 2 and a pick of 2, the snapshot of 2 is shown. With no pick, or a number
  // that no release has, the skill itself stands in.
  const shown = releases.find((release) => release.version === version)?.snapshot ?? skill;
  // The main text is held as the instructions and not under a path in `files`. That is also why
  // the file buttons put its name first and filter it out of the paths: it must not appear twice.
  const text = file === 'SKILL.md' ? shown.instructions : shown.files[file];
  const publisher = publisherOf(skill);
  const defaults = Object.entries(shown.defaults);
  return (
    <div className="skill-columns">
      <div>
        <Section title={t('actions.SkillPageAboutThisSkill')}>
          <p className="text-muted">
            {t('actions.SkillPagePublisher')} {publisher ? t(publisher) : 'Brightfen'}{' '}
            {t('actions.SkillPageSuggestedSchedule')}{' '}
            {shown.suggested_cadence
              ? uiLabel(shown.suggested_cadence)
              : t('actions.SkillPageNotProvided')}
          </p>
          <p>{t('actions.SkillPageSupportsConnectedWordPressWebsitesProducesProposed')}</p>
          <p>
            {t('actions.SkillPageRequiredAccess')}{' '}
            {shown.capabilities.join(', ') ||
              t('actions.SkillPageWebsiteReadAccessToGenerateTasks')}
          </p>
          <p>{t('actions.SkillPageQAASeparateAgentTurnVerifies')}</p>
        </Section>
        <Section title={t('actions.SkillPageDefaultParameters')}>
          {defaults.length ? (
            <dl className="skill-parameters">
              {defaults.map(([name, value]) => (
                <div key={name}>
                  <dt>{name}</dt>
                  <dd>{String(value)}</dd>
                </div>
              ))}
            </dl>
          ) : (
            <p className="text-muted">
              {t('actions.SkillPageThisVersionHasNoConfigurableDefault')}
            </p>
          )}
        </Section>
        <Section title={`${file} · v${shown.version}`}>
          <LongText className="skill-text">
            {text || t('actions.SkillPageThisFileIsNotPresentIn')}
          </LongText>
        </Section>
        <Section title={t('actions.SkillPageRecentTasksAndRuns')}>
          <ul className="action-rows">
            {recentTasks.map(({ id, title, status, created_at, error }) => (
              <li key={id}>
                <div className="min-w-0">
                  <Button
                    variant="link"
                    className="action-title"
                    onClick={() => navigate('actions', id)}
                  >
                    {title}
                  </Button>
                  <p className="text-muted text-small">
                    {uiLabel(status)} · {formatDateTime(created_at)}
                  </p>
                  <Failure text={error} />
                </div>
              </li>
            ))}
          </ul>
          {!recentTasks.length && (
            <p className="text-muted">{t('actions.SkillPageNoRunsHaveBeenRequestedFor')}</p>
          )}
        </Section>
        {children}
      </div>
      <aside>
        <Section title={t('actions.SkillPageFiles')}>
          {['SKILL.md', ...Object.keys(shown.files).filter((path) => path !== 'SKILL.md')].map(
            (path) => (
              <Button
                key={path}
                variant={path === file ? 'secondary' : 'ghost'}
                size="sm"
                className="skill-file"
                aria-pressed={path === file}
                onClick={() => setFile(path)}
              >
                {path}
              </Button>
            ),
          )}
        </Section>
        <Section title={t('actions.SkillPageVersions')}>
          <ul className="flex flex-col gap-2">
            {releases.map((release) => (
              <Release
                key={release.version}
                release={release}
                onShow={() => setVersion(release.version)}
              />
            ))}
          </ul>
        </Section>
      </aside>
    </div>
  );
}

/**
 * Gives a text key, which the caller must still translate. Undefined stands for a skill with a
 * catalog key, for which the caller writes a fixed name; this check comes first, so it holds even
 * when an author is recorded.
 */
function publisherOf({ catalog_key, author_id }: WorkflowSkill) {
  if (catalog_key) return undefined;
  return author_id ? 'actions.SkillPageWorkspaceAuthor' : 'actions.SkillPageAuthorNotRecorded';
}

/**
 * Holds no state of its own: the click goes up through `onShow`, and the parent stores the number.
 * The note is read from the release's snapshot, the date from the release around it.
 */
function Release({ release, onShow }: { release: SkillRelease; onShow: () => void }) {
  const t = useT();
  return (
    <li>
      <Button variant="link" className="action-title" onClick={onShow}>
        {t('actions.SkillPageVersion')} {release.version}
      </Button>
      <p>{release.snapshot.change_note}</p>
      <p className="text-muted text-small">{formatDate(release.created_at)}</p>
    </li>
  );
}
