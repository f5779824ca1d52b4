// A large process is slow to begin another one, and slower still for a while after that. Where this is imported, a small
// one begins Git in its place, with the same arguments and answers.
import childProcess from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { syncBuiltinESMExports } from 'node:module';
import { PassThrough } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { promisify } from 'node:util';

const { fork, spawn, execFile } = childProcess;
const ROLE = 'TRELLANE_BEGINS_GIT';

if (process.env[ROLE])
  process.on('message', async ({ id, args, env, input }) => {
    const child = spawn('git', args, { env });
    child.stdin.on('error', () => {});
    child.stdin.end(input);
    const [stdout, stderr, [code]] = await Promise.all([
      buffer(child.stdout),
      buffer(child.stderr),
      once(child, 'close'),
    ]);
    process.send({ id, code, stdout, stderr });
  });
else beginElsewhere();

function beginElsewhere() {
  const options = { serialization: 'advanced', execArgv: [], env: { ...process.env, [ROLE]: '1' } };
  const small = fork(import.meta.filename, options);
  small.unref();
  small.channel.unref();
  const waiting = new Map();
  let last = 0;
  small.on('message', ({ id, ...answer }) => {
    waiting.get(id)(answer);
    waiting.delete(id);
    if (!waiting.size) small.channel.unref();
  });
  const git = (args, env, input) =>
    new Promise((resolve) => {
      const id = ++last;
      waiting.set(id, resolve);
      small.channel.ref();
      small.send({ id, args, env, input });
    });

  const run = promisify(execFile);
  const quickExecFile = (...given) => execFile(...given);
  quickExecFile[promisify.custom] = async (file, args, options = {}) => {
    if (file !== 'git' || options.signal || options.cwd || options.timeout)
      return run(file, args, options);
    const { code, ...output } = await git(args, options.env ?? process.env);
    const [stdout, stderr] = [String(output.stdout), String(output.stderr)];
    if (!code) return { stdout, stderr };
    throw Object.assign(new Error(`Command failed: git ${args.join(' ')}\n${stderr}`), {
      code,
      stdout,
      stderr,
    });
  };
  const quickSpawn = (file, args, options) => {
    const isPiped = String(options?.stdio) === 'pipe,pipe,pipe';
    if (file !== 'git' || !isPiped || options.cwd || options.signal)
      return spawn(file, args, options);
    const streams = {
      stdin: new PassThrough(),
      stdout: new PassThrough(),
      stderr: new PassThrough(),
    };
    const child = Object.assign(new EventEmitter(), streams);
    buffer(child.stdin).then(async (input) => {
      const { code, stdout, stderr } = await git(args, options.env ?? process.env, input);
      child.stdout.end(stdout);
      child.stderr.end(stderr);
      child.emit('close', code);
    });
    return child;
  };
  Object.assign(childProcess, { execFile: quickExecFile, spawn: quickSpawn });
  syncBuiltinESMExports();
}
