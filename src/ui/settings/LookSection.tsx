/*
 * Wraps the shared look controls in a note about the themes; it holds no state itself.
 */
import { LookControls } from '../../kit/LookControls';

export function LookSection() {
  return (
    <>
      <p className="settings-note">
        Те же темы, что на сайте Orvanta. «Золотой космос» – привычный вид приложения. Выбор
        хранится в профиле этого устройства.
      </p>
      <LookControls />
    </>
  );
}
