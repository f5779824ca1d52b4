/*
 * Lays out the choice of a website's delivery route: the route cards, the staging note, the
 * instructions, the branches and the setup that puts the choice into force. Every edit goes
 * through `delivery.choose`, so this component holds no copy of what is picked. The cards and
 * instructions appear once `control.isPending` is false, while the branches and the setup stay
 * visible throughout. `BranchSettings` is keyed by the repository, so another repository starts it
 * afresh, with its dialog closed.
 */
import { useId } from 'react';
import { stagingRoute } from '../../shared/cloud/index.ts';
import { Failure, Section, TextareaField } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { thisComputer } from '../this-computer/index.ts';
import { useWorkspace } from '../window/index.ts';
import { BranchSettings } from './branch-settings.tsx';
import { DeliverySetup } from './delivery-setup.tsx';
import { canSetUp, offeredRoutes, routeLabel } from './routes.ts';
import type { WebsiteDelivery } from './use-delivery.ts';

/**
 * `repository` tells three cases apart. A name lets the setup go ahead, `null` blocks it and shows
 * why, and `undefined` means nothing is said about it here, so the setup isn't blocked on that
 * account.
 */
interface DeliverySettingsProps {
  delivery: WebsiteDelivery;
  /** Where it is chosen on the same page: a website without one gets no route. */
  repository?: string | null;
  /** It has one that the person’s account doesn’t reach. */
  isRepositoryClosed?: boolean;
  showsConversation?: boolean;
}

/** Where people choose how changes reach a website. The choice counts once their AI has set it up. */
export function DeliverySettings({
  delivery,
  repository,
  isRepositoryClosed = false,
  showsConversation = true,
}: DeliverySettingsProps) {
  const t = useT();
  const { data } = useWorkspace();
  // One id does three jobs: it labels the fieldset and the radio group, and it is the `name` that
  // the cards share, which makes the browser treat them as a single group.
  const heading = useId();
  // `picked` fills the form and decides whether a setup can start on this computer. The branch
  // summary goes by `route` instead, so it mentions staging according to the route in view.
  const { siteId, picked, suggestion, control, route, mayManage } = delivery;
  // Undefined when nothing is picked or the id isn't among the workspace's sites. A staging route
  // then shows the description of setting staging up instead of a name.
  const staging = data.sites.find(({ id }) => id === picked.stagingSiteId);
  return (
    <Section
      aria-label={t('actions.DeliverySettingsWorkflow')}
      title={<span id={heading}>{t('actions.DeliverySettingsWorkflow')}</span>}
    >
      <Failure text={delivery.error} retry={delivery.reload} />
      {!control.isPending && (
        <fieldset
          // What is typed while it starts would not be a part of it.
          disabled={!mayManage || control.isBusy || !thisComputer().runsAi}
          aria-labelledby={heading}
          className="flex flex-col gap-4"
        >
          <div role="radiogroup" aria-labelledby={heading} className="route-cards">
            {offeredRoutes(delivery.active?.mode).map(({ mode, label, stages }) => (
              <RouteCard
                key={mode}
                name={heading}
                label={t(label)}
                stages={ownedCopy(stages)}
                isChosen={delivery.isLoaded && picked.mode === mode}
                onChoose={() => delivery.choose({ mode })}
              />
            ))}
          </div>
          {suggestion && (
            <p role="status">
              {t('common.DeliverySettingsSuggestedWorkflowTemplate', {
                value1: t(routeLabel(suggestion)),
              })}
            </p>
          )}
          {stagingRoute(picked.mode) && (
            <p>
              {staging ? (
                <>
                  {t('actions.DeliverySettingsCurrentStaging')} <strong>{staging.name}</strong>
                  {t('actions.DeliverySettingsConfirmOrChangeItInThe')}
                </>
              ) : (
                t('actions.stagingSetupDescription')
              )}
            </p>
          )}
          <TextareaField
            label={t('actions.DeliverySettingsDeploymentAndRollbackInstructions')}
            placeholder={t('actions.DeliverySettingsDescribeTheApprovedReleaseRouteSource')}
            isOptional
            rows={4}
            maxLength={6000}
            value={picked.instructions}
            onChange={({ target }) => delivery.choose({ instructions: target.value })}
          />
        </fieldset>
      )}
      <BranchSettings
        key={repository}
        siteId={siteId}
        repository={repository ?? undefined}
        throughStaging={stagingRoute(route.mode)}
        mayManage={mayManage}
      />
      <DeliverySetup
        delivery={delivery}
        isDisabled={!mayManage || repository === null || !canSetUp(picked.mode)}
        before={
          repository === null &&
          t(isRepositoryClosed ? 'actions.setupNeedsAccess' : 'actions.setupNeedsRepository')
        }
        showsConversation={showsConversation}
      />
    </Section>
  );
}

/**
 * The card keeps no state of its own: `isChosen` comes from the picked mode, and stays false for
 * all cards until the delivery has loaded.
 */
interface RouteCardProps {
  name: string;
  label: string;
  stages: string;
  isChosen: boolean;
  onChoose: () => void;
}

/**
 * The label wraps the input, so a click anywhere on the card chooses it. The ids keep the
 * accessible name to the route's label and make the stages its description; otherwise the wrapping
 * label would put both into the name.
 */
function RouteCard({ name, label, stages, isChosen, onChoose }: RouteCardProps) {
  const id = useId();
  return (
    <label className="route-card">
      <input
        type="radio"
        name={name}
        aria-labelledby={id}
        aria-describedby={`${id}-stages`}
        checked={isChosen}
        onChange={onChoose}
      />
      <span id={id} className="text-strong">
        {label}
      </span>
      <span id={`${id}-stages`} className="text-muted text-small">
        {stages}
      </span>
    </label>
  );
}
