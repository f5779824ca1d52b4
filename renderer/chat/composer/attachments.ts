import {
  assertImages,
  attachmentBytes,
  type ChatImage,
  MAX_IMAGE_BYTES,
  MAX_IMAGE_TOTAL,
  MAX_IMAGES,
} from '../../../shared/cloud/index.ts';
import { t } from '../../language/index.ts';
import { isSvg, screenshotData } from '../images/prepare-image.ts';

/** A picture in the composer; it has no image while it is being prepared. */
export type Attachment = { id: string; name: string; image?: ChatImage };

type AttachmentsOptions = {
  onChange: (attachments: readonly Attachment[]) => void;
  /** Gets what to tell the person; an empty text when all is well again. */
  onError: (error: string) => void;
  prepare?: (file: File, most: number) => Promise<string>;
};

/** The pictures of a message that is being written, prepared one after the other. */
export class Attachments {
  private items: readonly Attachment[] = [];
  private preparing: Promise<unknown> = Promise.resolve();
  /** Files that come together are one gesture: a good one does not hide what was wrong with another. */
  private gesture: { failed: boolean } | undefined;
  private readonly options: AttachmentsOptions;

  constructor(options: AttachmentsOptions) {
    this.options = options;
  }

  get images(): readonly ChatImage[] {
    return this.items.flatMap(({ image }) => image ?? []);
  }

  get isPreparing() {
    return this.items.some(({ image }) => !image);
  }

  async add(file: File) {
    const gesture = this.currentGesture();
    const id = crypto.randomUUID();
    const name = imageNameOf(file);
    try {
      if (this.items.length >= MAX_IMAGES)
        throw new Error(t('chat.chatimagesAttachmentCountLimit', { count: MAX_IMAGES }));
      this.change([...this.items, { id, name }]);
      const image = await this.prepared(file, { id, name });
      // It was removed in the meantime.
      if (!this.items.some((item) => item.id === id)) return;
      if (totalBytes([...this.images, image]) > MAX_IMAGE_TOTAL)
        throw new Error(t('chat.chatimagesScreenshotsMustTotalLessThan8'));
      this.change(this.items.map((item) => (item.id === id ? { id, name, image } : item)));
      if (!gesture.failed) this.options.onError('');
    } catch (failure) {
      this.remove(id);
      gesture.failed = true;
      const message = failure instanceof Error ? failure.message : '';
      this.options.onError(message || t('chat.chatimagesThisImageCouldNotBePrepared'));
    }
  }

  /** Pictures that are prepared already go in front. */
  putBack(images: readonly ChatImage[]) {
    this.change([
      ...images.map((image) => ({ id: image.id, name: image.name, image })),
      ...this.items,
    ]);
  }

  remove(id: string) {
    this.change(this.items.filter((item) => item.id !== id));
  }

  clear() {
    this.change([]);
  }

  private async prepared(file: File, named: { id: string; name: string }): Promise<ChatImage> {
    const { prepare = screenshotData } = this.options;
    const dataUrl = this.preparing.then(() => prepare(file, this.room()));
    this.preparing = dataUrl.catch(() => {});
    const image: ChatImage = { ...named, dataUrl: await dataUrl };
    if (isSvg(file)) image.svgSource = await file.text();
    assertImages([image]);
    return image;
  }

  /** What is left of the message's limit is shared by the pictures that are still to come. */
  private room() {
    const waiting = this.items.filter(({ image }) => !image).length;
    // Messages that were put back may hold more than one can carry.
    const left = Math.max(0, MAX_IMAGE_TOTAL - totalBytes(this.images));
    return Math.min(MAX_IMAGE_BYTES, Math.floor(left / Math.max(1, waiting)));
  }

  private currentGesture() {
    if (!this.gesture) {
      this.gesture = { failed: false };
      setTimeout(() => {
        this.gesture = undefined;
      });
    }
    return this.gesture;
  }

  private change(items: readonly Attachment[]) {
    this.items = items;
    this.options.onChange(items);
  }
}

export const totalBytes = (images: readonly ChatImage[]) =>
  images.reduce((sum, image) => sum + attachmentBytes(image), 0);

const imageNameOf = ({ name }: File) =>
  [...(name || 'Screenshot.png')]
    .map((character) => (character < ' ' || '\u007f/\\'.includes(character) ? '-' : character))
    .join('')
    .slice(0, 160);
