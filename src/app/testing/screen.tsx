// For tests only.
import { createRoot, type Root } from 'react-dom/client';
import { page } from 'vitest/browser';
import { applyShellDataset } from '../../platform/detect';
import { followLook } from '../../platform/look';
import { useSettings } from '../../platform/settings';
import { useNavigation } from '../../ui/parts/navigation';
import { App } from '../App';
import { startClient } from './client';

/** The whole application in a desktop window, before anybody has logged in. */
export async function drawApp(): Promise<Root> {
  startClient();
  await page.viewport(1180, 760);
  applyShellDataset();
  useNavigation.getState().measure();
  useSettings.setState({ motion: 'off' });
  followLook(document.documentElement);
  const element = document.body.appendChild(document.createElement('div'));
  element.id = 'root';
  const root = createRoot(element);
  root.render(<App />);
  return root;
}
