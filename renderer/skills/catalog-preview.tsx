import { ArrowLeft } from 'lucide-react';
import type { CatalogSkill } from '../../shared/cloud/index.ts';
import { Button, Failure } from '../kit/index.ts';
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
      <Button variant="ghost" size="sm" className="self-start" onClick={onBack}>
        <ArrowLeft />
        {t('actions.SkillLibraryExplore')}
      </Button>
      <h2 className="font-semibold text-strong text-title">{skill.name}</h2>
      <p>{skill.description}</p>
      <p className="text-muted">
        {t('actions.SkillLibraryPublishedByBrightfen')} {skill.category}
      </p>
      <Button className="self-start" disabled={disabled} onClick={onInstall}>
        {t('actions.SkillLibraryAddToActiveSkills')}
      </Button>
      <Failure text={failure} />
      <div className="skill-columns">
        <div>
          <h3>{t('actions.SkillLibraryInstructions')}</h3>
          <pre className="skill-text">{skill.instructions}</pre>
          <h3>{t('actions.SkillLibraryExpectedOutput')}</h3>
          <p>{t('actions.SkillLibraryEvidenceBackedProposedTasksForA')}</p>
          <h3>{t('actions.SkillLibraryVerification')}</h3>
          <p>{t('actions.SkillLibraryTheExecutionAgentRunsSeparateQA')}</p>
        </div>
        <aside>
          <h3>{t('actions.SkillLibraryFiles')}</h3>
          <p>SKILL.md</p>
          <h3>{t('actions.SkillLibraryVersions')}</h3>
          <p>
            {t('actions.SkillLibraryVersion')} {skill.version}
          </p>
          <p className="text-muted text-small">
            {t('actions.SkillLibraryPublishedInstructionsEarlierReleaseNotesAre')}
          </p>
        </aside>
      </div>
    </div>
  );
}
