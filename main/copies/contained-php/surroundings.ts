/** All that contained code gets of the app's own surroundings. */
export const containedEnvironment = (work: string) => ({
  PATH: '/usr/bin:/bin',
  HOME: work,
  TMPDIR: work,
});

/** As arguments of PHP, which reads no settings file of the computer beside them. */
export const phpSettings = (settings: Record<string, string | number>): string[] =>
  Object.entries(settings).flatMap(([name, value]) => ['-d', `${name}=${value}`]);

/** What a website's code could start, send, open or end something with, as PHP's setting takes it. */
export const disabledPhpFunctions = [
  ...['exec', 'passthru', 'shell_exec', 'system', 'proc_open', 'popen', 'pcntl_exec', 'pcntl_fork'],
  ...['mail', 'fsockopen', 'pfsockopen', 'stream_socket_client', 'stream_socket_server'],
  ...['curl_exec', 'curl_multi_exec', 'ftp_connect', 'ftp_ssl_connect'],
  ...['socket_create', 'socket_create_listen', 'socket_connect'],
  ...['socket_addrinfo_bind', 'socket_addrinfo_connect'],
  ...['dl', 'link', 'symlink', 'posix_kill'],
].join(',');
