import type { SupportDraft, SupportDraftRequest } from '../../shared/bridge/index.ts';
import { readSupportSubmissions } from '../cloud/index.ts';
import type { DraftStore } from '../window/index.ts';

/** A message that is being written, as the app keeps it: sealed, so that nobody can read it on the disk. */
export interface KeptDraft {
  words: DraftStore;
  files: DraftStore;
  /** It is there again after a reload, but not after the app was quit. */
  endsWithApp: () => boolean;
}

/** Nothing on the web, where the form keeps its words itself. */
export async function openKeptDraft(): Promise<KeptDraft | undefined> {
  const bridge = window.trellane;
  if (!bridge) return;
  let endsWithApp = false;
  const ask = async (request: SupportDraftRequest) => {
    const answer: SupportDraft = await bridge
      .supportDraft(request)
      .catch(() => ({ text: '', endsWithApp: true }));
    endsWithApp = answer.endsWithApp;
    return answer.text;
  };
  const store = (part: SupportDraftRequest['part'], opened: string): DraftStore => {
    let kept = opened;
    return {
      read: () => kept,
      async keep(text) {
        if (text !== kept) {
          kept = text;
          await ask({ part, text });
        }
        return !endsWithApp;
      },
    };
  };

  const [words, files, submissions] = await Promise.all([
    ask({ part: 'words' }),
    ask({ part: 'files' }),
    readSupportSubmissions(),
  ]);
  const { requestId, ...unsent } = JSON.parse(files || '{}');
  const kept = {
    words: store('words', words),
    files: store('files', files),
    endsWithApp: () => endsWithApp,
  };
  switch (submissions?.find(({ id }) => id === requestId)?.status) {
    // The app was ended while it was sent: it is on its way without the form.
    case 'pending':
    case 'sent':
      void kept.words.keep('');
      void kept.files.keep('');
      break;
    case 'rejected':
      void kept.files.keep(JSON.stringify(unsent));
  }
  return kept;
}
