/*
 * Lists a website's documents with the depth each has reached. Above the list, an update tells how
 * many documents it has gone through, and other Studies explain how coverage is counted.
 */
import { STUDY_LEVELS, type StudyCoverage } from '../../shared/cloud/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { useT } from '../language/index.ts';

/**
 * Keyed by the numeric level. A level without an entry is worded as pending by the fallback in the
 * list.
 */
const LEVELS: Record<number, LabelKey> = {
  [STUDY_LEVELS.full]: 'websites.WebsiteStudyFull',
  [STUDY_LEVELS.basic]: 'websites.WebsiteStudyBasic',
  [STUDY_LEVELS.pending]: 'websites.WebsiteStudyPending',
};

/** Which of the website's documents are there, and how deep each goes. */
export function DocumentCoverage({ coverage }: { coverage: StudyCoverage }) {
  const t = useT();
  // An update without a cursor counts from 0, so the sentence still has a number.
  const { purpose, cursor = 0, documents } = coverage;
  return (
    <>
      <p className="text-muted">
        {purpose === 'update'
          ? t('common.WebsiteStudyUpdatedTemplate39', { value1: cursor, value2: documents.length })
          : t('websites.WebsiteStudyBasicCoverageIs20EachAccepted')}
      </p>
      <ul
        aria-label={t('websites.WebsiteStudyDocumentCoverage')}
        className="flex flex-col rounded-md border border-line py-1"
      >
        {documents.map(({ id, path, level }) => (
          <li key={id} className="flex min-h-7 items-center gap-3 px-3">
            <span className="min-w-0 flex-1 break-words">{path}</span>
            <span className={level === STUDY_LEVELS.full ? 'text-ok' : 'text-muted'}>
              {t(LEVELS[level] ?? 'websites.WebsiteStudyPending')}
            </span>
          </li>
        ))}
      </ul>
    </>
  );
}
