import { imageBytes, MAX_IMAGE_BYTES, MAX_SVG_BYTES } from '../../../shared/cloud/index.ts';
import { t } from '../../language/index.ts';

const LONGEST_SIDE = 2048;
/** On a smaller picture nobody recognises anything. */
const SHORTEST_SIDE = 256;
const MAX_FILE_BYTES = 20 * 1024 * 1024;
const RASTER_TYPES = ['image/png', 'image/jpeg', 'image/webp'];
const NO_PICTURE =
  'Only PNG, JPEG, WebP and SVG pictures can be attached. For another file, write in your message where it lies on this computer.';
const SVG_TOO_LARGE = 'Use an SVG file up to 1 MB.';

export const isSvg = ({ type, name }: File) => type === 'image/svg+xml' || /\.svg$/i.test(name);

/** The picture as a PNG of at most so many bytes. A photo takes more than a screenshot, and becomes smaller. */
export const screenshotData = (file: File, most = MAX_IMAGE_BYTES): Promise<string> =>
  isSvg(file) ? svgPreview(file, most) : rasterData(file, most);

async function rasterData(file: File, most: number) {
  if (!RASTER_TYPES.includes(file.type)) throw new Error(NO_PICTURE);
  if (file.size === 0 || file.size > MAX_FILE_BYTES)
    throw new Error(t('chat.chatimagesChooseAnImageUnder20MB'));
  const picture = await createImageBitmap(file);
  try {
    const { width, height } = picture;
    const longest = Math.min(LONGEST_SIDE, Math.max(width, height));
    const problem = t('chat.chatimagesThisImageCouldNotBePrepared');
    return fitted({ picture, width, height, longest, most }, problem);
  } finally {
    picture.close();
  }
}

async function svgPreview(file: File, most: number) {
  if (file.size === 0 || file.size > MAX_SVG_BYTES) throw new Error(SVG_TOO_LARGE);
  const source = await file.text();
  const svg = new DOMParser().parseFromString(source, 'image/svg+xml');
  if (svg.querySelector('parsererror') || svg.documentElement.localName !== 'svg')
    throw new Error('This SVG file could not be read.');
  const picture = new Image();
  picture.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(source)}`;
  await picture.decode();
  // A drawing without a size of its own gets the one that browsers give it.
  const { naturalWidth = 300, naturalHeight = 150 } = picture;
  const [width, height] = [naturalWidth || 300, naturalHeight || 150];
  // A logo's own size is often a few pixels, in which nobody sees its details.
  return fitted(
    { picture, width, height, longest: LONGEST_SIDE, most },
    'This SVG preview could not be prepared.',
  );
}

type Drawing = {
  picture: CanvasImageSource;
  width: number;
  height: number;
  /** Of the sides of its drawing, unless that takes too many bytes. */
  longest: number;
  most: number;
};

function fitted({ picture, width, height, longest, most }: Drawing, problem: string): string {
  for (;;) {
    const scale = longest / Math.max(width, height);
    const dataUrl = drawn(picture, width * scale, height * scale, problem);
    const bytes = imageBytes(dataUrl);
    if (bytes <= most || longest <= SHORTEST_SIDE) return dataUrl;
    // A PNG grows with its area.
    longest = Math.max(SHORTEST_SIDE, Math.floor(longest * Math.sqrt(most / bytes) * 0.95));
  }
}

function drawn(picture: CanvasImageSource, width: number, height: number, problem: string) {
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(width));
  canvas.height = Math.max(1, Math.round(height));
  const context = canvas.getContext('2d');
  if (!context) throw new Error(problem);
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/png');
}
