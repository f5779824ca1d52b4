import { useEffect, useState } from 'react';
import type { ChatImage } from '../../../shared/cloud/index.ts';
import { api } from '../../cloud/index.ts';
import { useT } from '../../language/index.ts';
import type { SavedImage } from '../thread/messages.ts';

type MessageImagesProps = { images: readonly ChatImage[]; savedImages: readonly SavedImage[] };

export function MessageImages({ images, savedImages }: MessageImagesProps) {
  if (images.length + savedImages.length === 0) return null;
  return (
    <div className="message-images">
      {images.map(({ id, name, dataUrl }) => (
        <img key={id} src={dataUrl} alt={name} />
      ))}
      {savedImages.map((image) => (
        <SavedImageView key={image.path} image={image} />
      ))}
    </div>
  );
}

function SavedImageView({ image: { name, path } }: { image: SavedImage }) {
  const t = useT();
  const [dataUrl, setDataUrl] = useState<string>();
  const [failed, setFailed] = useState(false);
  useEffect(() => {
    let isShown = true;
    api(path).then(
      (answer) => isShown && setDataUrl((answer as { dataUrl: string }).dataUrl),
      () => isShown && setFailed(true),
    );
    return () => {
      isShown = false;
    };
  }, [path]);
  if (dataUrl) return <img src={dataUrl} alt={name} />;
  return (
    <span className="message-image-wait">{failed ? name : t('chat.ChatImagesPreparingImage')}</span>
  );
}
