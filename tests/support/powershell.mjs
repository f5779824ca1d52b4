// Answers what PowerShell says of a file's signature, after a real check: powershell.mjs AUTHORITY … COMMAND
import { spawnSync } from 'node:child_process';

const [authority = '', ...words] = process.argv.slice(2);
const file = /^Get-AuthenticodeSignature -LiteralPath '(.+)' \|/.exec(words.at(-1) ?? '')?.[1];
if (!file) throw new Error(`Not known here: ${words.join(' ')}`);
const path = file.replaceAll("''", "'");
const check = spawnSync('osslsigncode', ['verify', '-CAfile', authority, '-in', path], {
  encoding: 'utf8',
});
const subject = /Subject: \/(.+)/.exec(check.stdout)?.[1]?.replaceAll('/', ', ');
const answer = {
  SignerCertificate: subject ? { Subject: subject } : null,
  // "Valid", or "UnknownError" as for an authority that nobody knows.
  Status: check.status === 0 ? 0 : 1,
  Path: path,
};
console.log(JSON.stringify(answer));
