import { join } from 'node:path';

// Everything that this program has from the real Local app: what it is asked, and where it keeps what.

/** It answers these requests, word for word, and no others. */
export const REQUESTS = {
  '{ sites { id name domain path url status } }': 'sites',
  'query($id: ID!){ site(id: $id){ id name domain path url status services { name version role } paths { webRoot conf } } }':
    'site',
  'query($id: ID!){ site(id: $id){ id mysql { user password } } }': 'databaseAccount',
  'query($id: ID!){site(id:$id){id path url status}}': 'siteLocation',
  'mutation($input: AddSiteInput!){ addSite(input: $input){ id status } }': 'addSite',
  'query($id: ID!){ job(id: $id){ id status } }': 'job',
  'mutation($id: ID!){startSite(id:$id){id status}}': 'startSite',
  'mutation($id: ID!){stopSite(id:$id){id status}}': 'stopSite',
} as const;
export type Request = (typeof REQUESTS)[keyof typeof REQUESTS];

/** What can be seen of a website's state. All but the first two mean that the app is busy with it. */
export type Status = 'running' | 'halted' | 'adding' | 'starting' | 'stopping';

export const SERVICES = [
  { name: 'php', version: '8.2.29', role: 'php' },
  { name: 'mysql', version: '8.4.0', role: 'db' },
  { name: 'nginx', version: '1.26.1', role: 'http' },
];
export const DATABASE_ADMINISTRATOR = 'root';

export const resourcesOf = (localApp: string) =>
  join(localApp, 'Contents/Resources/extraResources');
const ARCHITECTURE = process.arch === 'arm64' ? 'darwin-arm64' : 'darwin';
export const phpFpmOf = (localApp: string) =>
  join(resourcesOf(localApp), `lightning-services/php-8.2.29+0/bin/${ARCHITECTURE}/sbin/php-fpm`);

/** The app's own files in a person's home folder. */
export function dataPlaces(home: string) {
  const data = join(home, 'Library/Application Support/Local');
  return {
    data,
    connection: join(data, 'graphql-connection-info.json'),
    sites: join(data, 'sites.json'),
  };
}

/** The files of a website: those that the person has, and those that serve it. */
export function sitePlaces(data: string, { id, path }: { id: string; path: string }) {
  const run = join(data, 'run', id);
  const conf = join(run, 'conf');
  return {
    webRoot: join(path, 'app/public'),
    logs: join(path, 'logs'),
    templates: { nginx: join(path, 'conf/nginx'), php: join(path, 'conf/php/php-fpm.d') },
    run,
    conf,
    database: join(run, 'mysql/data'),
    sockets: {
      database: join(run, 'mysql/mysqld.sock'),
      php: join(run, 'php/php-fpm.sock'),
      web: join(run, 'nginx/nginx.sock'),
    },
  };
}
export type SitePlaces = ReturnType<typeof sitePlaces>;

/** From these two the served settings are made whenever a website starts. */
export const TEMPLATES = {
  nginx: {
    name: 'site.conf.hbs',
    text: `server {
    listen "unix:{{socket}}";
    server_name {{domain}};
    root "{{root}}";
    index index.php index.html;
    client_max_body_size 1000M;
    absolute_redirect off;

    location / {
        try_files $uri $uri/ /index.php?$args;
    }

    location ~ /\\.(?!well-known) {
        deny all;
    }

    location ~ \\.php$ {
        try_files $uri =404;
        include fastcgi.conf;
        fastcgi_param SERVER_NAME $host;
        fastcgi_param SERVER_PORT 80;
        fastcgi_read_timeout 3600s;
        fastcgi_pass php;
    }
}
`,
  },
  php: {
    name: 'www.conf.hbs',
    text: `[www]
listen = "{{socket}}"
listen.mode = 0600
pm = ondemand
pm.max_children = 10
pm.process_idle_timeout = 30s
catch_workers_output = yes
php_admin_value[error_log] = "{{logs}}/php.log"
php_admin_flag[log_errors] = on
`,
  },
} as const;
