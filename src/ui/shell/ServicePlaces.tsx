import { isServiceScreen } from '../../services/registry';
import { ServicesScreen } from '../../services/ServicesScreen';
import { ServiceView } from '../../services/ServiceView';
import { useNavigation } from '../parts/navigation';

export function ServicesPlace() {
  return <ServicesScreen onOpen={useNavigation.getState().show} />;
}

export function ServicePlace() {
  const screen = useNavigation((navigation) => navigation.screen);
  const toServices = () => useNavigation.getState().show('services');
  return isServiceScreen(screen) && <ServiceView key={screen} id={screen} onBack={toServices} />;
}
