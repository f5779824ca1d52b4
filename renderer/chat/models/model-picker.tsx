/*
 * Offers the models of all providers in one select, grouped by provider, beside a button that
 * leads to the AI connections. A provider and model travel through the select as one string,
 * "provider:model", which find turns back into the pair that selectModel takes. During setup the
 * button sends a window event instead of navigating, so the person stays in the setup.
 */
import { Settings2 } from 'lucide-react';
import { memo } from 'react';
import {
  IconButton,
  Select,
  SelectContent,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectTrigger,
  SelectValue,
} from '../../kit/index.ts';
import { ownedCopy, useT } from '../../language/index.ts';
import { pageEntry } from '../../pages/index.ts';
import { setupAccountsEvent, useAi, useNavigation } from '../../window/index.ts';
import { canWrite } from '../may-send.ts';

/** Chooses the AI that writes the next replies, among those that are connected. */
export const ModelPicker = memo(() => {
  const t = useT();
  const { providers, isAwaited, selection, selectModel } = useAi();
  const { route, navigate } = useNavigation();
  // Without the bridge the select is disabled and its placeholder says where models can be chosen.
  const desktop = Boolean(window.trellane);
  // Providers that fail canWrite still get a group, but with one disabled entry in place of their
  // models.
  const offered = providers.filter(canWrite);
  // Compares whole strings instead of splitting at the colon, so an id may itself contain one.
  // Anything that isn't a model on offer gives undefined.
  const find = (value: string) => {
    for (const { id, models } of offered)
      for (const model of models)
        if (value === `${id}:${model.id}`) return { provider: id, model: model.id };
  };
  // Nobody is told to choose one that they may have chosen.
  if (isAwaited) return null;
  // The selection may name a model that is no longer offered. The select then gets an empty value,
  // which brings back the placeholder.
  const value = selection ? `${selection.provider}:${selection.model}` : '';
  return (
    <>
      <Select
        value={find(value) ? value : ''}
        disabled={!desktop || offered.length === 0}
        onValueChange={(next) => {
          // Only a pair that is on offer right now reaches selectModel; other values are ignored.
          const chosen = find(next);
          if (chosen) selectModel(chosen);
        }}
      >
        <SelectTrigger
          size="sm"
          aria-label={t('chat.AiConnectionsAIModel')}
          className="model-picker"
        >
          <SelectValue
            placeholder={t(
              desktop ? 'chat.AiConnectionsChooseAModel' : 'chat.AiConnectionsModelsInTheMacApp',
            )}
          />
        </SelectTrigger>
        <SelectContent>
          {providers.map((provider) => (
            <SelectGroup key={provider.id}>
              <SelectLabel>{provider.name}</SelectLabel>
              {offered.includes(provider) ? (
                provider.models.map(({ id, label }) => (
                  <SelectItem key={id} value={`${provider.id}:${id}`}>
                    {label}
                  </SelectItem>
                ))
              ) : (
                <SelectItem value={provider.id} disabled>
                  {ownedCopy(provider.label) || t('chat.AiConnectionsConnectInSettings')}
                </SelectItem>
              )}
            </SelectGroup>
          ))}
        </SelectContent>
      </Select>
      <IconButton
        label={t('chat.AiConnectionsManageAIConnections')}
        size="icon-sm"
        onClick={() =>
          pageEntry(route.page).isSetup
            ? window.dispatchEvent(new Event(setupAccountsEvent))
            : navigate('settings')
        }
      >
        <Settings2 />
      </IconButton>
    </>
  );
});
