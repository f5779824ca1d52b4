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

/** With its original, so that it can make room for others. Pictures that were put back have none. */
type Item = Attachment & { file?: File };

/** The pictures of a message that is being written, prepared one after the other. */
export class Attachments {
  private items: readonly Item[] = [];
  private preparing: Promise<unknown> = Promise.resolve();
  /** Files that come together are one gesture: a good one does not hide what was wrong with another. */
  private gesture: { failed: boolean } | undefined;
  private readonly options: AttachmentsOptions;

  constructor(options: AttachmentsOptions) {
    this.options = options;
  }

  get images(): readonly ChatImage[] {
    return imagesOf(this.items);
  }

  get isPreparing() {
    return this.items.some(({ image }) => !image);
  }

  async add(file: File) {
    const gesture = this.currentGesture();
    const id = crypto.randomUUID();
    try {
      if (this.items.length >= MAX_IMAGES)
        throw new Error(t('chat.chatimagesAttachmentCountLimit', { count: MAX_IMAGES }));
      this.change([...this.items, { id, name: imageNameOf(file), file }]);
      const fitted = this.preparing.then(() => this.fitIn(id, file));
      this.preparing = fitted.catch(() => {});
      await fitted;
      // It may have been removed in the meantime.
      if (this.items.some((item) => item.id === id) && !gesture.failed) this.options.onError('');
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

  /** Prepares a new picture, and makes those smaller that take more than their share beside it. */
  private async fitIn(id: string, file: File) {
    const isThere = () => this.items.some((item) => item.id === id);
    if (!isThere()) return;
    const images = [await this.prepared(id, file, shareOf(this.items))];
    const share = shareOf(withImages(this.items, images));
    for (const { id: other, file: original, image } of this.items)
      if (original && image && attachmentBytes(image) > share)
        // One whose file has gone from the disk stays as it is.
        images.push(await this.prepared(other, original, share).catch(() => image));
    if (!isThere()) return;
    const items = withImages(this.items, images);
    if (totalBytes(imagesOf(items)) > MAX_IMAGE_TOTAL)
      throw new Error(t('chat.chatimagesScreenshotsMustTotalLessThan8'));
    this.change(items);
  }

  private async prepared(id: string, file: File, most: number): Promise<ChatImage> {
    const { prepare = screenshotData } = this.options;
    const image: ChatImage = { id, name: imageNameOf(file), dataUrl: await prepare(file, most) };
    if (isSvg(file)) image.svgSource = await file.text();
    assertImages([image]);
    return image;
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

  private change(items: readonly Item[]) {
    this.items = items;
    this.options.onChange(items);
  }
}

const imagesOf = (items: readonly Item[]) => items.flatMap(({ image }) => image ?? []);

const withImages = (items: readonly Item[], images: readonly ChatImage[]) =>
  items.map((item) => {
    const image = images.find(({ id }) => id === item.id);
    return image ? { ...item, image } : item;
  });

/** How large each picture may be. What small ones leave of the message's limit is shared by the others. */
function shareOf(items: readonly Item[]): number {
  const sizes = items
    .filter(({ file }) => file)
    .map(({ image }) => (image ? attachmentBytes(image) : Number.POSITIVE_INFINITY))
    .sort((one, other) => one - other);
  const fixed = imagesOf(items.filter(({ file }) => !file));
  // Messages that were put back may hold more than one can carry.
  let room = Math.max(0, MAX_IMAGE_TOTAL - totalBytes(fixed));
  for (const [index, size] of sizes.entries()) {
    const share = Math.floor(room / (sizes.length - index));
    if (size > share) return Math.min(MAX_IMAGE_BYTES, share);
    room -= size;
  }
  return MAX_IMAGE_BYTES;
}

export const totalBytes = (images: readonly ChatImage[]) =>
  images.reduce((sum, image) => sum + attachmentBytes(image), 0);

const imageNameOf = ({ name }: File) =>
  [...(name || 'Screenshot.png')]
    .map((character) => (character < ' ' || '\u007f/\\'.includes(character) ? '-' : character))
    .join('')
    .slice(0, 160);
