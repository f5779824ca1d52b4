/*
 * Draws the state of a provider's connection and lets a person act on it: confirm or decline
 * waiting requests, give or replace a token, or disconnect. The component keeps no more than the
 * typed token itself; the rest comes from the hook below, which polls the status. Each change goes
 * through the hook's run, which sends the request and then reads the status again, so the screen
 * follows the cloud's answer and not a local guess. While a change runs, its label is both the
 * text shown and the flag that disables the controls.
 */
import { Check, LoaderCircle } from 'lucide-react';
import { type FormEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { type AnswerOf, hostingToolRequests } from '../../shared/cloud/index.ts';
import { cloudErrorMessage } from '../../shared/errors/index.ts';
import { ask } from '../cloud/index.ts';
import { Button, Failure, formatDateTime, LongText, Section, TextField } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { useOperation } from '../window/index.ts';
import { recentProviderActions } from './provider-actions.ts';

/**
 * In milliseconds, so the status is read every ten seconds while the component is mounted and the
 * document is visible.
 */
const READ_EVERY = 10_000;
/**
 * Shared by the field's minLength, the submit button and the dots of the placeholder. A token of
 * 15 characters leaves the button disabled, and one of 16 enables it.
 */
const SHORTEST_TOKEN = 16;

type HostingPath = { org: string; hosting: string };
type Status = AnswerOf<typeof hostingToolRequests.status>;

/** What conversations want of the hosting's provider: the person lets each change happen, or not. */
export function ProviderConnection({ place }: { place: HostingPath }) {
  const t = useT();
  // Busy is the label of the running change, or an empty string when none runs, hence the
  // comparisons with '' below.
  const { status, busy, error, run } = useProviderConnection(place);
  const [token, setToken] = useState('');
  // Nothing is drawn before the first answer, nor for an 'api' provider that is not connected, as
  // the token form below is left out for that kind. The hooks must stay above this return, because
  // React needs them called in the same order on each render.
  if (!status?.offered || (status.kind === 'api' && !status.connected)) return null;
  const { connected, requests } = status;
  // Only pending requests get buttons; the list of recent ones is worked out separately from the
  // same requests.
  const waiting = requests.filter(({ state }) => state === 'pending');
  const recent = recentProviderActions(requests, t, formatDateTime);

  async function connect(event: FormEvent) {
    event.preventDefault();
    // The wait also ends normally after a refusal, since the error is kept as the failure to show.
    // The line after it therefore empties the field in both outcomes, and the token does not
    // linger in the state.
    await run('Connecting the provider', () =>
      ask(hostingToolRequests.connect, { ...place, body: { token } }),
    );
    setToken('');
  }

  return (
    <Section
      aria-label={t('common.ProviderMcpConnectionProviderConnection')}
      title={t('common.ProviderMcpConnectionProviderConnection')}
      actions={
        connected && (
          <span className="flex items-center gap-1 text-muted">
            <Check className="size-4 text-ok" /> {t('common.ProviderMcpConnectionConnected')}
          </span>
        )
      }
    >
      {waiting.length > 0 && (
        <ul
          aria-label={t('common.ProviderMcpConnectionRequestsWaitingForYou')}
          className="flex flex-col gap-3"
        >
          {waiting.map(({ requestId: request, tool, arguments: sent }) => (
            <li key={request} className="flex flex-col gap-3 rounded-md border border-line p-3">
              <p className="wrap-anywhere">
                {t('common.ProviderMcpConnectionAChatAsksToRun')} <strong>{tool}</strong>
              </p>
              <LongText className="wrap-anywhere max-h-60 overflow-auto whitespace-pre-wrap rounded-md bg-side p-3">
                {sent && JSON.stringify(sent, null, 2)}
              </LongText>
              <div className="flex gap-2">
                <Button
                  disabled={busy !== ''}
                  onClick={() =>
                    run(`${t('common.label_running')} ${tool}`, () =>
                      ask(hostingToolRequests.confirm, { ...place, request }),
                    )
                  }
                >
                  {t('common.ProviderMcpConnectionConfirm')}
                </Button>
                <Button
                  variant="outline"
                  disabled={busy !== ''}
                  onClick={() =>
                    run(`${t('common.label_declining')} ${tool}`, () =>
                      ask(hostingToolRequests.decline, { ...place, request }),
                    )
                  }
                >
                  {t('common.ProviderMcpConnectionDecline')}
                </Button>
              </div>
            </li>
          ))}
        </ul>
      )}
      {status.kind !== 'api' && (
        <form className="flex flex-col gap-3" onSubmit={connect}>
          <TextField
            label={t('common.ProviderMcpConnectionAccessToken')}
            type="password"
            autoComplete="new-password"
            spellCheck={false}
            required
            minLength={SHORTEST_TOKEN}
            maxLength={4096}
            placeholder={
              connected
                ? '•'.repeat(SHORTEST_TOKEN)
                : t('common.ProviderMcpConnectionEnterTheAccessToken')
            }
            disabled={busy !== ''}
            value={token}
            onChange={(event) => setToken(event.target.value)}
          />
          <p className="text-muted text-small">
            {t('common.ProviderMcpConnectionChatsAboutThisHostingCanRead')}
          </p>
          <div className="flex gap-2">
            <Button type="submit" disabled={busy !== '' || token.length < SHORTEST_TOKEN}>
              {t(
                connected
                  ? 'common.ProviderMcpConnectionReplaceToken'
                  : 'common.ProviderMcpConnectionConnect',
              )}
            </Button>
            {connected && (
              <Button
                variant="outline"
                disabled={busy !== ''}
                onClick={() =>
                  run('Disconnecting the provider', () =>
                    ask(hostingToolRequests.disconnect, place),
                  )
                }
              >
                {t('common.ProviderMcpConnectionDisconnect')}
              </Button>
            )}
          </div>
        </form>
      )}
      {recent.length > 0 && (
        <ul
          aria-label={t('common.ProviderMcpConnectionRecentRequests')}
          className="flex flex-col gap-1 text-small"
        >
          {recent.map((line) => (
            <li key={line.key} className="wrap-anywhere">
              {!line.status && <Check className="mr-1 inline size-4 text-ok" />}
              {line.text}
              {line.status && (
                <span className={line.failed ? 'text-danger' : 'text-muted'}>
                  {` · ${line.status}`}
                  {line.error && ` (${ownedCopy(line.error)})`}
                </span>
              )}
              {line.when && <span className="text-muted">{` · ${line.when}`}</span>}
            </li>
          ))}
        </ul>
      )}
      {busy && (
        <p role="status" className="flex items-center gap-2 text-muted">
          <LoaderCircle className="size-4 animate-spin" /> {ownedCopy(busy)}…
        </p>
      )}
      <Failure text={error} />
    </Section>
  );
}

/** The provider's connection as the cloud has it by now, and one change of it at a time. */
function useProviderConnection(place: HostingPath) {
  const [status, setStatus] = useState<Status>();
  const [label, setLabel] = useState('');
  const { isBusy, failure: error, operate } = useOperation();
  // The number of the latest read. It is a ref because raising it must not cause a render.
  const reading = useRef(0);

  async function read() {
    // Reads can overlap, and the last one begun wins. If the timer starts read 1, a change starts
    // read 2, and 1 answers after 2, then 1 no longer equals the current 2 and its older status is
    // dropped.
    const own = ++reading.current;
    const answer = await ask(hostingToolRequests.status, place);
    if (reading.current === own) setStatus(answer);
  }

  // As an effect event it uses the place of the latest render, although the effect below has no
  // dependencies and sets its timer up once. A hidden document skips its turn.
  const readShown = useEffectEvent(() => {
    // What was read last stays until the next time.
    if (!document.hidden) read().catch(() => {});
  });
  useEffect(() => {
    readShown();
    const timer = setInterval(() => readShown(), READ_EVERY);
    // A return to the window may fire both events and start two reads; the read number keeps the
    // later one.
    const onReturn = () => readShown();
    window.addEventListener('focus', onReturn);
    document.addEventListener('visibilitychange', onReturn);
    return () => {
      // Raising the number makes an answer still on its way stale, so it is not set after the
      // unmount.
      reading.current++;
      clearInterval(timer);
      window.removeEventListener('focus', onReturn);
      document.removeEventListener('visibilitychange', onReturn);
    };
  }, []);

  // Wraps a change as one operation: name it, send it, read the status again. The label is set
  // inside the operation, so it changes only once the operation has really begun.
  const run = (what: string, step: () => Promise<unknown>) =>
    operate(async () => {
      setLabel(what);
      try {
        await step();
        // Waiting for this read keeps the controls disabled until the new status is there, so a
        // request just confirmed is not offered again in between.
        await read();
      } catch (failure) {
        // The status may have moved even though the step failed, so it is read here too. An error
        // of this read is swallowed, so that the step's own failure is the one reported.
        await read().catch(() => {});
        throw new Error(
          cloudErrorMessage(failure, 'The provider connection could not be updated.'),
        );
      }
    });

  // The label is not cleared when a change ends, so isBusy decides whether it counts.
  return { status, busy: isBusy ? label : '', error, run };
}
