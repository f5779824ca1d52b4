import { Component, type ReactNode } from 'react';
import { unknownFailure } from '../../shared/errors/index.ts';
import { t } from '../language/index.ts';
import { Button } from './button.tsx';
import { Failure } from './failure.tsx';

/** What breaks inside it says so there, and takes nothing around it along. */
export class Contained extends Component<{ children: ReactNode }, { isBroken: boolean }> {
  override state = { isBroken: false };

  static getDerivedStateFromError = () => ({ isBroken: true });

  override componentDidCatch(error: unknown) {
    reportError(error);
  }

  override render() {
    if (!this.state.isBroken) return this.props.children;
    return (
      <div className="p-6">
        <Failure text={unknownFailure}>
          <Button variant="outline" size="sm" onClick={() => this.setState({ isBroken: false })}>
            {t('common.AppTryAgain')}
          </Button>
        </Failure>
      </div>
    );
  }
}
