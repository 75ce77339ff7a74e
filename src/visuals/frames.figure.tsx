import { figure } from '../../bench/figure';
import { SpaceBackdrop } from './backdrop/SpaceBackdrop';
import { clearEveryFrame, measureFrame } from './measure-frame.fixture';
import { BootSplash } from './title/BootSplash';

figure('frame.splash', {
  value: () => measureFrame(<BootSplash status="Загрузка…" />),
  baseline: () => measureFrame(<canvas ref={clearEveryFrame} className="space-backdrop" />),
});

figure('frame.backdrop', {
  value: () => measureFrame(<SpaceBackdrop />),
  baseline: () => measureFrame(<canvas ref={clearEveryFrame} className="space-backdrop" />),
});
