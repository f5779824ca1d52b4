import { X } from 'lucide-react';
import { useState } from 'react';
import type { SetAsideText } from '../../shared/bridge/index.ts';
import { Button, Failure, IconButton, LongText, Modal } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { useLoad } from '../window/index.ts';
import { useSetAside } from './store.ts';

type TextSource = { chatId: string | undefined } | { repository: string };

/**
 * Names what agents wrote in a conversation, or anybody in a repository, and the cloud does not have: the oldest first,
 * the next one follows when it is closed.
 */
export function SetAsideTexts(place: TextSource) {
  const [text, ...waiting] = useSetAside().filter((text) =>
    'chatId' in place
      ? place.chatId !== undefined && text.chatId === place.chatId
      : text.repository === place.repository,
  );
  return text && <SetAsideCard key={text.id} text={text} waiting={waiting.length} />;
}

function SetAsideCard({ text, waiting }: { text: SetAsideText; waiting: number }) {
  const t = useT();
  const { id, paths, refusal, isSaved, byOthers } = text;
  const heading = t(isSaved ? 'common.savedOtherwise' : 'common.setAsideHeading');
  const reason = t(byOthers ? 'common.setAsideOthers' : 'common.setAsideChanged');
  const [opened, setOpened] = useState<string>();
  return (
    <section
      aria-label={heading}
      className="mt-5 flex flex-col gap-2 rounded-lg border border-active p-3"
    >
      <header className="flex items-center justify-between gap-2">
        <h3 className="font-semibold text-strong">{heading}</h3>
        <IconButton
          label={t('common.setAsideDismiss')}
          onClick={() => void window.trellane?.setAside({ action: 'dismiss', id }).catch(() => {})}
        >
          <X />
        </IconButton>
      </header>
      <p role="status">
        {refusal ? errorText(refusal) : reason} {!paths.length && t('common.setAsideStays')}
      </p>
      <ul>
        {paths.map((path) => (
          <li key={path}>
            {isSaved ? (
              path
            ) : (
              <Button variant="link" className="wrap-anywhere" onClick={() => setOpened(path)}>
                {path}
              </Button>
            )}
          </li>
        ))}
      </ul>
      {waiting > 0 && (
        <p className="text-muted text-small">{t('common.setAsideMore', { count: waiting })}</p>
      )}
      {opened && <SetAsideFile id={id} path={opened} onClose={() => setOpened(undefined)} />}
    </section>
  );
}

type SetAsideFileProps = { id: string; path: string; onClose: () => void };

/** One of the texts, to be read and copied from. */
function SetAsideFile({ id, path, onClose }: SetAsideFileProps) {
  const t = useT();
  const [read, setRead] = useState<{ text?: string | null; error?: string }>({});
  const fail = (failure: Error) => setRead({ error: failure.message });
  useLoad(async (isWanted) => {
    const next = await window.trellane?.setAsideFile({ id, path }).then(
      (text) => ({ text }),
      (failure: Error) => ({ error: failure.message }),
    );
    if (next && isWanted()) setRead(next);
  }, `${id}:${path}`);
  return (
    <Modal
      title={path}
      description={t('common.setAsideWrittenHere')}
      onClose={onClose}
      footer={
        <Button
          variant="outline"
          onClick={() => void window.trellane?.setAside({ action: 'show', id, path }).catch(fail)}
        >
          {t('common.setAsideShow')}
        </Button>
      }
    >
      <Failure text={read.error} />
      {read.text === null && <p className="text-muted">{t('common.setAsideNoText')}</p>}
      {read.text && (
        <LongText className="overflow-auto whitespace-pre-wrap rounded-md bg-side p-3 font-mono text-small">
          {read.text}
        </LongText>
      )}
    </Modal>
  );
}
