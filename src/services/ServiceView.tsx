import { Component, type ReactNode, Suspense, useState } from 'react';
import { getHostBridge } from '../bridge/bridge';
import { isNativeAndroid } from '../bridge/mobile';
import { Button } from '../kit/Button';
import { FetchedScene } from '../kit/FetchedScene';
import { IconButton } from '../kit/IconButton';
import { appLog } from '../platform/log';
import { loadPage } from './pages';
import { findService, type ServiceId, serviceLead } from './registry';
import { useBindingOffered } from './relay/relay';
import './ServiceView.css';

/** A tab may stay open for weeks, and a new version on its site takes the old one's files away. */
const WHY_CLOSED =
  getHostBridge() || isNativeAndroid()
    ? 'Страница не открылась. Попробуйте ещё раз.'
    : 'Страница не открылась. Проверьте интернет. Если он есть, значит, вышла новая версия: обновите вкладку.';

interface ServiceViewProps {
  id: ServiceId;
  onBack: () => void;
}

/** One service under the head that all of them have. */
export function ServiceView({ id, onBack }: ServiceViewProps) {
  const [Page, setPage] = useState(() => loadPage(id));
  const service = findService(id);
  const { title, kicker, scene } = service;
  const lead = serviceLead(service, useBindingOffered());
  return (
    <section className="service">
      <header>
        <FetchedScene kind={scene} />
        <IconButton icon="arrow-left" title="Назад" onClick={onBack} />
        <div>
          <p className="service-kicker">{kicker}</p>
          <h2>{title}</h2>
          <p>{lead}</p>
        </div>
      </header>
      <PageBoundary onRetry={() => setPage(() => loadPage(id))}>
        <Suspense fallback={<p role="status">Открываем…</p>}>
          <Page />
        </Suspense>
      </PageBoundary>
    </section>
  );
}

interface PageBoundaryProps {
  onRetry: () => void;
  children: ReactNode;
}

/** A page that can't be fetched, or fails, takes nothing else with it: not a call that is going on. */
class PageBoundary extends Component<PageBoundaryProps, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown) {
    appLog.error('app', 'service page failed', error);
  }

  override render() {
    if (!this.state.hasFailed) return this.props.children;
    const retry = () => {
      this.props.onRetry();
      this.setState({ hasFailed: false });
    };
    return (
      <div className="service-failed" role="alert">
        <p>{WHY_CLOSED}</p>
        <Button onClick={retry}>Ещё раз</Button>
      </div>
    );
  }
}
