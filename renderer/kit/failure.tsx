import { type ReactNode, useLayoutEffect, useState } from 'react';
import { errorText, useT } from '../language/index.ts';
import { Button } from './button.tsx';
import { useKeptFocus } from './focus.ts';
import { Alert, AlertDescription } from './notices.tsx';
import { useSaidOnce } from './said-once.tsx';

/** As long as a press on the button can be seen at least: without a connection it fails at once. */
const SEEN = 300;

type FailureProps = {
  text: string | null | false | undefined;
  /** Reads again what could not be read. Ends when that is done. */
  retry?: (() => unknown) | undefined;
  /** The words for that, where the page has its own. */
  retryText?: string;
  className?: string;
  /** What may help with it. */
  children?: ReactNode;
};

/** Says in a sentence what could not be done, as soon as there is one, and offers to try again. */
export function Failure({ text, retry, retryText, className, children }: FailureProps) {
  const t = useT();
  const said = text ? errorText(text) : '';
  // Only something that was to be done may have been done all the same.
  const isLateRead = retry !== undefined && said === t('common.ownedTrellaneDidNotAnswerInTime75');
  const words = isLateRead ? t('common.noAnswerInTime') : said;
  const { place, isSaid, retryAll } = useSaidOnce(words, retry);
  const [isRetrying, setRetrying] = useState(false);
  useKeptFocus(isRetrying);

  useLayoutEffect(() => {
    // The buttons of a dialog stay where they are, while what they could not do may stand out of sight.
    if (words && place.current?.closest('[role$=dialog]'))
      place.current.scrollIntoView({ block: 'nearest' });
  }, [words, place]);

  async function tryAgain() {
    setRetrying(true);
    await Promise.all([retryAll(), new Promise((resolve) => setTimeout(resolve, SEEN))]);
    setRetrying(false);
  }

  // The button says it already.
  const request = t('common.tryAgainSentence');
  const isAsked = retry !== undefined && words.endsWith(request);

  return words ? (
    <Alert ref={place} variant="destructive" className={className} hidden={isSaid}>
      <AlertDescription>
        {isAsked ? words.slice(0, -request.length).trimEnd() : words}
        {children && <> {children}</>}
        {retry && (
          <>
            {' '}
            <Button variant="link" disabled={isRetrying} onClick={tryAgain}>
              {retryText ?? t('common.AppTryAgain')}
            </Button>
          </>
        )}
      </AlertDescription>
    </Alert>
  ) : null;
}
