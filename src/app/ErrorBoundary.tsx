import { Component, type ErrorInfo, type ReactNode } from 'react';
import { Button } from '../kit/Button';
import { ProblemReportButton } from '../kit/ProblemReportButton';
import { endLinkSession } from '../link/link';
import { formatCrash, storeCrash } from '../platform/crash-record';
import { Icon } from '../visuals/icons';
import { leaveCalls } from './leave-calls';
import './ErrorBoundary.css';

interface State {
  failure: { message: string; report: string } | null;
}

/** Turns any failure of drawing into a crash screen: the window never stays empty. */
export class ErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = { failure: null };

  static getDerivedStateFromError(error: unknown): State {
    const message = error instanceof Error ? error.message : String(error ?? '');
    return { failure: { message, report: formatCrash(error) } };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    console.error('[ErrorBoundary]', error, componentStack);
    storeCrash(error, componentStack);
    // No button is left that would end a visit, a call or a shown screen.
    void endLinkSession();
    void leaveCalls();
    this.setState(({ failure }) => ({
      failure: failure && { ...failure, report: formatCrash(error, componentStack) },
    }));
  }

  override render(): ReactNode {
    const { failure } = this.state;
    if (!failure) return this.props.children;
    return (
      <div className="crash-screen" role="alert">
        <span className="crash-screen-mark">
          <Icon name="satellite" size={36} />
        </span>
        <h1>Что-то пошло не так</h1>
        <p>Переписка на месте. Перезапустите приложение.</p>
        <Button kind="primary" onClick={() => location.reload()}>
          Перезапустить
        </Button>
        <ProblemReportButton
          kind="crash"
          title={`Вылет: ${failure.message || 'неизвестная ошибка'}`}
          getText={() => failure.report}
          withAppLog
        />
      </div>
    );
  }
}
