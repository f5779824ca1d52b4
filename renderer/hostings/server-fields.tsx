import { useState } from 'react';
import type { ServerAddress } from '../../shared/cloud/index.ts';
import { TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';

/** Where a server answers and as whom, while a person types it. */
export function useServerFields(initial: Partial<ServerAddress> = {}) {
  const [hostname, setHostname] = useState(initial.hostname ?? '');
  const [username, setUsername] = useState(initial.username ?? '');
  const [port, setPort] = useState(String(initial.port ?? 22));
  return {
    server: { hostname, username, port: Number(port) },
    fields: <ServerFields {...{ hostname, setHostname, username, setUsername, port, setPort }} />,
  };
}

type ServerFieldsProps = {
  hostname: string;
  setHostname: (text: string) => void;
  username: string;
  setUsername: (text: string) => void;
  port: string;
  setPort: (text: string) => void;
};

function ServerFields(props: ServerFieldsProps) {
  const t = useT();
  return (
    <>
      <TextField
        label={t('websites.HostingConnectionHostingServerAddress')}
        placeholder="server.example.com"
        autoComplete="off"
        spellCheck={false}
        required
        value={props.hostname}
        onChange={({ target }) => props.setHostname(target.value)}
      />
      <TextField
        label={t('websites.HostingConnectionSSHUsername')}
        autoComplete="off"
        spellCheck={false}
        required
        value={props.username}
        onChange={({ target }) => props.setUsername(target.value)}
      />
      <TextField
        label={t('websites.HostingConnectionPort')}
        type="number"
        min={1}
        max={65_535}
        required
        value={props.port}
        onChange={({ target }) => props.setPort(target.value)}
      />
    </>
  );
}
