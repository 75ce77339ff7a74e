import { Component, type ErrorInfo, type ReactNode } from 'react';
import { formatCrash, storeCrash } from './crash-record';
import './ErrorBoundary.css';

interface State {
  failure: { error: unknown; report: string } | null;
}

/** Turns any failure of drawing into a crash screen: the window never stays empty. */
export class ErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = { failure: null };

  static getDerivedStateFromError(error: unknown): State {
    return { failure: { error, report: formatCrash(error) } };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    console.error('[ErrorBoundary]', error, componentStack);
    storeCrash(error, componentStack);
    this.setState({ failure: { error, report: formatCrash(error, componentStack) } });
  }

  override render(): ReactNode {
    const { failure } = this.state;
    if (!failure) return this.props.children;
    const message = failure.error instanceof Error ? failure.error.message : '';
    return (
      <div className="crash-screen" role="alert">
        <h1>Что-то пошло не так</h1>
        <p>{message || 'Неизвестная ошибка'}</p>
        <button type="button" className="crash-screen-restart" onClick={() => location.reload()}>
          Перезапустить
        </button>
      </div>
    );
  }
}
