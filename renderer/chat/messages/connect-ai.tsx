import { Button, Failure } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { useAi, useOperation } from '../../window/index.ts';

/** Where a reply failed because its AI tool is signed out, too old or gone: the button that mends it. */
export function ConnectAi({ failure }: { failure: string }) {
  const t = useT();
  const { providers, isAwaited, selection, refreshProvider } = useAi();
  const { isBusy, failure: obstacle, operate } = useOperation();
  const lost = providers.filter(({ connected }) => !connected);
  // One that was signed out in the middle of a reply has its own words for it.
  const tool =
    lost.find(({ label }) => label === failure) ??
    lost.find(({ id }) => id === selection?.provider);
  if (!tool || isAwaited || !window.trellane) return null;
  const { id, name } = tool;
  return (
    <>
      <Button
        variant="link"
        disabled={isBusy}
        onClick={() =>
          operate(async () => {
            await window.trellane?.connectProvider(id);
            await refreshProvider(id);
          })
        }
      >
        {isBusy ? t('chat.AiConnectionsConnecting') : t('chat.connectTool', { name })}
      </Button>
      <Failure text={obstacle} />
    </>
  );
}
