import { Component, type ReactNode } from 'react';
import { unknownFailure } from '../../shared/errors/index.ts';
import { t } from '../language/index.ts';
import { Button } from './button.tsx';
import { Failure } from './failure.tsx';

type ContainedProps = {
  children: ReactNode;
  /** It has no room of its own on the page, such as a dialog: its failure stands in the window's corner. */
  isAbove?: boolean;
  /** Takes the place of what broke, without a word about it. */
  otherwise?: ReactNode;
};

/** What breaks inside it says so there, and takes nothing around it along. */
export class Contained extends Component<ContainedProps, { isBroken: boolean }> {
  override state = { isBroken: false };

  static getDerivedStateFromError = () => ({ isBroken: true });

  override componentDidCatch(error: unknown) {
    reportError(error);
  }

  override render() {
    const { children, isAbove, otherwise } = this.props;
    if (!this.state.isBroken) return children;
    if (otherwise !== undefined) return otherwise;
    return (
      <div className={isAbove ? 'fixed end-4 top-20 z-40 w-80' : 'p-6'}>
        <Failure text={unknownFailure}>
          <Button variant="outline" size="sm" onClick={() => this.setState({ isBroken: false })}>
            {t('common.AppTryAgain')}
          </Button>
        </Failure>
      </div>
    );
  }
}
