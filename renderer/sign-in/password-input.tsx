import { Eye, EyeOff } from 'lucide-react';
import { type ComponentProps, useState } from 'react';
import { IconButton, Input } from '../kit/index.ts';
import { useT } from '../language/index.ts';

/** A password field whose text can be shown. */
export function PasswordInput(props: ComponentProps<typeof Input>) {
  const t = useT();
  const [shown, setShown] = useState(false);
  return (
    <div className="relative">
      <Input {...props} type={shown ? 'text' : 'password'} className="pr-8" />
      <IconButton
        label={t(shown ? 'settings.AuthPageHidePassword' : 'settings.AuthPageShowPassword')}
        aria-pressed={shown}
        size="icon-sm"
        className="absolute top-0.5 right-0.5"
        onClick={() => setShown(!shown)}
      >
        {shown ? <EyeOff /> : <Eye />}
      </IconButton>
    </div>
  );
}
