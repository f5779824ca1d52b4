import { type ReactNode, useContext, useEffectEvent, useLayoutEffect, useState } from 'react';
import { asksForExtension } from '../../shared/extension-release.ts';
import { errorText, useT } from '../language/index.ts';
import { AddExtension } from './add-extension.tsx';
import { Button } from './button.tsx';
import { Alert, AlertDescription } from './notices.tsx';
import { SaidAbove, useSaidOnce } from './said-once.tsx';
import { useTryAgain } from './try-again.ts';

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
  const { isTrying, tryAgain } = useTryAgain(retryAll);
  const isRead = retry !== undefined;
  const isQuiet = useQuiet(isRead && words !== '', () => retry?.()) && isRead;

  useLayoutEffect(() => {
    // The buttons of a dialog stay where they are, while what they could not do may stand out of sight.
    if (words && place.current?.closest('[role$=dialog]'))
      place.current.scrollIntoView({ block: 'nearest' });
  }, [words, place]);

  // The button says it already.
  const request = t('common.tryAgainSentence');
  const isAsked = retry !== undefined && words.endsWith(request);

  return words ? (
    <Alert ref={place} variant="destructive" className={className} hidden={isSaid || isQuiet}>
      <AlertDescription>
        {isAsked ? words.slice(0, -request.length).trimEnd() : words}
        {children && <> {children}</>}
        {text && asksForExtension(text) && (
          <div className="mt-2">
            <AddExtension variant="outline" size="sm" />
          </div>
        )}
        {retry && (
          <>
            {' '}
            <Button variant="link" disabled={isTrying} onClick={tryAgain}>
              {retryText ?? t('common.AppTryAgain')}
            </Button>
          </>
        )}
      </AlertDescription>
    </Alert>
  ) : null;
}

/** Whether what can't be read is said above. Reads again when that ends, and is quiet until that is done, too. */
function useQuiet(isFailed: boolean, read: () => unknown) {
  const { isSaid, ask } = useContext(SaidAbove);
  const [isQuiet, setQuiet] = useState(isSaid);
  const follow = useEffectEvent(async (isSaid: boolean) => {
    if (isSaid) return setQuiet(true);
    if (!isQuiet) return;
    if (isFailed) await Promise.allSettled([read()]);
    setQuiet(false);
  });
  useLayoutEffect(() => {
    follow(isSaid);
  }, [isSaid]);
  useLayoutEffect(() => {
    if (isFailed) ask();
  }, [isFailed, ask]);
  return isSaid || isQuiet;
}
