import {
  type ChatImage,
  MAX_IMAGE_TOTAL,
  MAX_IMAGES,
  MAX_MESSAGE_BYTES,
} from '../../../shared/cloud/index.ts';
import { t } from '../../language/index.ts';
import { type Attachment, Attachments, totalBytes } from './attachments.ts';

const MAX_TEXT = 4 * 1024 * 1024;

type ComposerState = {
  text: string;
  attachments: readonly Attachment[];
  /** What keeps the message from being sent, or a picture from being added. */
  error: string;
};

export type Written<Image = ChatImage> = { text: string; images: readonly Image[] };

const BETWEEN = '\n\n';

/** Several messages as one. */
export const joined = <Image = ChatImage>(messages: readonly Written<Image>[]): Written<Image> => ({
  text: messages
    .map(({ text }) => text)
    .filter(Boolean)
    .join(BETWEEN),
  images: messages.flatMap(({ images }) => images),
});

/** What follows a message in the joined text, where that begins with it. */
export const behind = (text: string, all: string) =>
  all.startsWith(text + BETWEEN) ? all.slice(text.length + BETWEEN.length) : undefined;

/** The message that a person is writing. It outlives the view that shows it. */
export class Composer {
  private state: ComposerState = { text: '', attachments: [], error: '' };
  /** The last prepared text: the person may have changed it since. */
  private prepared = '';
  private listeners = new Set<() => void>();
  readonly attachments = new Attachments({
    onChange: (attachments) => this.change({ attachments }),
    onError: (error) => this.change({ error }),
  });

  getState = () => this.state;

  subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => {
      this.listeners.delete(listener);
    };
  };

  get isEmpty() {
    return !this.state.text.trim() && this.state.attachments.length === 0;
  }

  get written(): Written {
    return { text: this.state.text, images: this.attachments.images };
  }

  /** Puts messages that were not sent in front of what is being written. */
  putBack(messages: readonly Written[]) {
    const { text } = joined([...messages, this.written]);
    const { images } = joined(messages);
    if (images.length) this.attachments.putBack(images);
    this.setText(text);
  }

  /** Takes out all but this. */
  leave({ text, images }: Written) {
    for (const { id } of this.attachments.images)
      if (!images.some((image) => image.id === id)) this.attachments.remove(id);
    this.setText(text);
  }

  /**
   * Offers a prepared text. It takes the place of one that nobody has touched, and stands before what the person has
   * written. Answers whether it stands there alone.
   */
  prepare(text: string): boolean {
    // After a reload it stands there already.
    const isFree = this.isEmpty || this.isUntouched || this.holds(text);
    this.prepared = text;
    if (isFree) this.setText(text);
    else this.putBack([{ text, images: [] }]);
    return isFree;
  }

  /** It holds a prepared text as that was. */
  get isUntouched() {
    return this.holds(this.prepared);
  }

  private holds(text: string) {
    return this.state.text === text && this.state.attachments.length === 0;
  }

  setText(text: string) {
    this.change({ text: text });
  }

  fail(error: string) {
    this.change({ error });
  }

  /** Takes the finished message out of the composer; nothing, and the reason in `error`, when it cannot go. */
  take(): { text: string; images: readonly ChatImage[] } | undefined {
    if (this.isEmpty) return undefined;
    if (this.attachments.isPreparing)
      return this.refuse(t('chat.ChatPanelWaitForTheImagesToFinish'));
    const { text } = this.state;
    const { images } = this.attachments;
    // Messages that were put back may bring more than one can carry.
    if (images.length > MAX_IMAGES)
      return this.refuse(t('chat.chatimagesAttachmentCountLimit', { count: MAX_IMAGES }));
    if (totalBytes(images) > MAX_IMAGE_TOTAL)
      return this.refuse(t('chat.chatimagesScreenshotsMustTotalLessThan8'));
    if (text.length > MAX_TEXT || uploadBytes(text, images) > MAX_MESSAGE_BYTES)
      return this.refuse(t('chat.ChatPanelThisMessageIsOverTheChat'));
    this.attachments.clear();
    this.change({ text: '', error: '' });
    return { text, images };
  }

  private refuse(error: string): undefined {
    this.change({ error });
  }

  private change(fields: Partial<ComposerState>) {
    this.state = { ...this.state, ...fields };
    for (const listener of this.listeners) listener();
  }
}

/** The size of the request that will save the message. */
const uploadBytes = (content: string, images: readonly ChatImage[]) =>
  new TextEncoder().encode(
    JSON.stringify({
      id: '00000000-0000-4000-8000-000000000000',
      role: 'user',
      content,
      images,
      provider: null,
      status: 'complete',
    }),
  ).length;
