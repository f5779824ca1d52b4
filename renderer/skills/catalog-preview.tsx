import type { CatalogSkill } from '../../shared/cloud/index.ts';
import { Button, Failure, LongText, PageTop, Section } from '../kit/index.ts';
import { useT } from '../language/index.ts';

type CatalogPreviewProps = {
  skill: CatalogSkill;
  disabled: boolean;
  failure: string;
  onInstall: () => void;
  onBack: () => void;
};

/** A ready-made skill before the workspace adds it. */
export function CatalogPreview(props: CatalogPreviewProps) {
  const { skill, disabled, failure, onInstall, onBack } = props;
  const t = useT();
  return (
    <div className="skill-screen">
      <PageTop
        parent={
          <button type="button" onClick={onBack}>
            {t('actions.SkillLibraryExplore')}
          </button>
        }
        title={skill.name}
        text={`${t('actions.SkillLibraryPublishedByBrightfen')} ${skill.category}`}
      >
        <Button disabled={disabled} onClick={onInstall}>
          {t('actions.SkillLibraryAddToActiveSkills')}
        </Button>
      </PageTop>
      <Failure text={failure} />
      <p>{skill.description}</p>
      <div className="skill-columns">
        <div>
          <Section title={t('actions.SkillLibraryInstructions')}>
            <LongText className="skill-text">{skill.instructions}</LongText>
          </Section>
          <Section title={t('actions.SkillLibraryExpectedOutput')}>
            <p>{t('actions.SkillLibraryEvidenceBackedProposedTasksForA')}</p>
          </Section>
          <Section title={t('actions.SkillLibraryVerification')}>
            <p>{t('actions.SkillLibraryTheExecutionAgentRunsSeparateQA')}</p>
          </Section>
        </div>
        <aside>
          <Section title={t('actions.SkillLibraryFiles')}>
            <p>SKILL.md</p>
          </Section>
          <Section title={t('actions.SkillLibraryVersions')}>
            <p>
              {t('actions.SkillLibraryVersion')} {skill.version}
            </p>
            <p className="text-muted text-small">
              {t('actions.SkillLibraryPublishedInstructionsEarlierReleaseNotesAre')}
            </p>
          </Section>
        </aside>
      </div>
    </div>
  );
}
