import { ImagePlus, X } from 'lucide-react';
import { useRef } from 'react';
import { IconButton } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import type { Attachment } from './attachments.ts';

type ComposerImagesProps = {
  attachments: readonly Attachment[];
  onRemove: (id: string) => void;
};

export function ComposerImages({ attachments, onRemove }: ComposerImagesProps) {
  const t = useT();
  if (attachments.length === 0) return null;
  return (
    <ul className="composer-images">
      {attachments.map(({ id, name, image }) => (
        <li key={id}>
          {image ? (
            <img src={image.dataUrl} alt="" />
          ) : (
            <span role="status">{t('chat.ChatImagesPreparingImage')}</span>
          )}
          <span className="truncate">{name}</span>
          <IconButton
            label={t('common.ChatImagesRemoveTemplate8', { value1: name })}
            size="icon-sm"
            onClick={() => onRemove(id)}
          >
            <X />
          </IconButton>
        </li>
      ))}
    </ul>
  );
}

type ImagePickerProps = { disabled: boolean; onFiles: (files: readonly File[]) => void };

export function ImagePicker({ disabled, onFiles }: ImagePickerProps) {
  const t = useT();
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <input
        ref={input}
        type="file"
        // Every picture, so that one of a wrong kind is refused with a reason.
        accept="image/*,.svg"
        multiple
        hidden
        onChange={(event) => {
          onFiles([...(event.target.files ?? [])]);
          event.target.value = '';
        }}
      />
      <IconButton
        label={t('chat.ChatImagesAttachPasteOrDropImages')}
        disabled={disabled}
        onClick={() => input.current?.click()}
      >
        <ImagePlus />
      </IconButton>
    </>
  );
}
