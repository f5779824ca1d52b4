import { useState } from 'react';
import type { ServerAddress } from '../../shared/cloud/index.ts';
import { TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';

/** Where a server answers and as whom, while a person types it. What is known or proposed stands there until then. */
export function useServerFields(known: Partial<ServerAddress> = {}) {
  const [hostname = known.hostname ?? '', setHostname] = useState<string>();
  const [username = known.username ?? '', setUsername] = useState<string>();
  const [port = String(known.port ?? 22), setPort] = useState<string>();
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
