/*
 * Holds what a person types about a server in a draft, and gives the caller both the fields to
 * render and the values to send. While nothing is typed, the known address shows through. The port
 * is text in the fields and a number in the server that is returned.
 */
import type { ServerAddress } from '../../shared/cloud/index.ts';
import { TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useDraft } from '../window/index.ts';

type Typed = Record<keyof ServerAddress, string>;

/**
 * Where a server answers and as whom. What is known or proposed stands there, in the words of its latest version,
 * until the person types the first letter: from then on all of it is theirs.
 */
export function useServerFields(hostingId: string, known?: ServerAddress) {
  // An absent typed means untouched, which is why the draft starts as an empty object and not with
  // copies of the known values.
  const draft = useDraft<{ typed?: Typed }>(`server:${hostingId}`, () => ({}));
  const { typed } = draft.fields;
  const { hostname = '', username = '', port = 22 } = known ?? {};
  // One edit copies all three values. If the username is changed while the port shows 2222, typed
  // holds '2222' too, and a port that becomes known later is no longer shown.
  const shown = typed ?? { hostname, username, port: String(port) };
  // An emptied port becomes 0 here, as Number('') does, which is outside the range of 1 to 65535
  // set on the field.
  return {
    server: { ...shown, port: Number(shown.port) },
    forget: draft.discard,
    isTyped: typed !== undefined,
    fields: (
      <ServerFields shown={shown} onType={(part) => draft.edit({ typed: { ...shown, ...part } })} />
    ),
  };
}

type ServerFieldsProps = { shown: Typed; onType: (part: Partial<Typed>) => void };

/**
 * Each field reports just its own part, and the hook merges it into the values shown.
 */
function ServerFields({ shown, onType }: ServerFieldsProps) {
  const t = useT();
  return (
    <>
      <TextField
        label={t('websites.HostingConnectionHostingServerAddress')}
        placeholder="server.example.com"
        autoComplete="off"
        spellCheck={false}
        required
        maxLength={253}
        value={shown.hostname}
        onChange={({ target }) => onType({ hostname: target.value })}
      />
      <TextField
        label={t('websites.HostingConnectionSSHUsername')}
        autoComplete="off"
        spellCheck={false}
        required
        maxLength={64}
        value={shown.username}
        onChange={({ target }) => onType({ username: target.value })}
      />
      <TextField
        label={t('websites.HostingConnectionPort')}
        type="number"
        min={1}
        max={65_535}
        required
        value={shown.port}
        onChange={({ target }) => onType({ port: target.value })}
      />
    </>
  );
}
