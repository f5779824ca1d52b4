import { Button } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import type { Draft } from './use-draft.ts';

type LeftDraftProps = {
  draft: Pick<Draft<object>, 'isLeftOver' | 'discard'> &
    Partial<Pick<Draft<object>, 'replaceNewer'>>;
  /** What was typed just now can be discarded here, too. */
  isOpen?: boolean;
};

/** Says above a form that it holds what was typed earlier, or on an older version, and offers the way back. */
export function LeftDraft({ draft, isOpen = false }: LeftDraftProps) {
  const t = useT();
  if (!draft.isLeftOver && !draft.replaceNewer && !isOpen) return null;
  return (
    <p role="status" className="flex flex-wrap items-center gap-2 text-muted text-small">
      {t(draft.isLeftOver ? 'common.draftLeft' : 'common.draftUnsaved')}
      <Button variant="link" size="sm" onClick={draft.discard}>
        {t('common.draftDiscard')}
      </Button>
      {draft.replaceNewer && (
        <>
          {t('common.draftNewer')}
          <Button variant="link" size="sm" onClick={draft.replaceNewer}>
            {t('common.draftReplace')}
          </Button>
        </>
      )}
    </p>
  );
}
