/** One image of a message, as it is sent with the message. */
export interface ChatImage {
  id: string;
  name: string;
  /** A PNG. */
  dataUrl: string;
  /** The text of an SVG file, whose preview is the PNG. */
  svgSource?: string;
}

export const MAX_IMAGES = 20;
export const MAX_IMAGE_BYTES = 4 * 1024 * 1024;
export const MAX_IMAGE_TOTAL = 8 * 1024 * 1024;
export const MAX_SVG_BYTES = 1024 * 1024;
/** Of the whole message as JSON, in UTF-8. */
export const MAX_MESSAGE_BYTES = 20 * 1024 * 1024;

const PNG = 'data:image/png;base64,';
const BASE64 = /^[A-Za-z0-9+/]*={0,2}$/;

/** Refuses a message's images that are too many, too large or of another kind. */
export function assertImages(images: readonly ChatImage[]): void {
  const total = images.reduce((sum, image) => sum + attachmentBytes(image), 0);
  if (images.length > MAX_IMAGES || total > MAX_IMAGE_TOTAL)
    throw new Error('Attach up to 20 images totaling 8 MB, including SVG source.');
  for (const { dataUrl, svgSource } of images) {
    if (svgSource !== undefined && !isSvg(svgSource))
      throw new Error('Use an SVG file up to 1 MB.');
    if (!isPng(dataUrl) || imageBytes(dataUrl) > MAX_IMAGE_BYTES)
      throw new Error('Use a PNG screenshot up to 4 MB.');
  }
}

/** The decoded size of a Base64 data URL. */
export function imageBytes(dataUrl: string): number {
  const comma = dataUrl.indexOf(',');
  const length = comma < 0 ? 0 : dataUrl.length - comma - 1;
  const padding = dataUrl.endsWith('==') ? 2 : dataUrl.endsWith('=') ? 1 : 0;
  return Math.max(0, Math.floor((length * 3) / 4) - padding);
}

export const attachmentBytes = ({ dataUrl, svgSource = '' }: ChatImage): number =>
  imageBytes(dataUrl) + utf8Bytes(svgSource);

const isPng = (dataUrl: string) =>
  dataUrl.startsWith(PNG) && dataUrl.length > PNG.length && BASE64.test(dataUrl.slice(PNG.length));

const isSvg = (source: string) =>
  utf8Bytes(source) <= MAX_SVG_BYTES && /<svg[\s>]/i.test(source) && !source.includes('\0');

const utf8Bytes = (text: string) => new TextEncoder().encode(text).length;
