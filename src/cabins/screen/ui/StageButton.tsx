import { type ComponentProps, type ReactNode, type RefObject, useRef, useState } from 'react';
import { loadDisplaySources } from '../../../calls/ui/screen/display-sources';
import { ScreenPicker } from '../../../calls/ui/screen/ScreenPicker';
import { IconButton } from '../../../kit/IconButton';
import { useClosingPress, useEscape } from '../../../kit/overlay';
import { detectPlatform } from '../../../platform/detect';
import { canCaptureScreen } from '../../../platform/services';
import { Icon, type IconName } from '../../../visuals/icons';
import { useFilm } from '../../film/store';
import { musicRoomManager } from '../../session/manager';
import { attempt } from '../../ui/attempt';
import { useScreens } from '../state';
import './StageButton.css';

interface FilmChoice {
  isFilmOpen?: boolean;
  /** Shows what the cabin watches, or hides it again. */
  onFilm?: () => void;
}

/** Leads to what all in the cabin can look at together. */
export function StageButton({ isFilmOpen = false, onFilm }: FilmChoice) {
  const [open, setOpen] = useState<'choice' | 'picker' | null>(null);
  const place = useRef<HTMLDivElement>(null);
  const isSharing = useScreens((screens) => screens.isSharing);
  const isFilmOn = useFilm((film) => film.state !== null);
  const close = () => setOpen(null);
  const screens = () => musicRoomManager.screens;
  return (
    <div ref={place} className="stage-button">
      <IconButton
        icon="monitor"
        title={`Экран – ${stateText(isSharing, isFilmOn)}`}
        aria-label="Экран"
        aria-pressed={isSharing || isFilmOn || isFilmOpen}
        aria-expanded={open === 'choice'}
        onClick={() => setOpen(open ? null : 'choice')}
      />
      {open === 'choice' && (
        <StageChooser
          place={place}
          isSharing={isSharing}
          onShow={() => setOpen('picker')}
          onClose={close}
        >
          {onFilm && (
            <Choice
              icon="play"
              name="Совместный просмотр"
              about="Свой файл или https"
              aria-pressed={isFilmOn || isFilmOpen}
              onClick={() => {
                close();
                onFilm();
              }}
            />
          )}
        </StageChooser>
      )}
      {open === 'picker' && (
        <ScreenPicker
          loadSources={loadDisplaySources}
          onStart={(choice) => {
            close();
            void attempt(() => screens()?.share(choice));
          }}
          onStop={
            isSharing
              ? () => {
                  close();
                  screens()?.stopSharing();
                }
              : undefined
          }
          onClose={close}
        />
      )}
    </div>
  );
}

function stateText(isSharing: boolean, isFilmOn: boolean): string {
  if (isSharing) return 'идёт демонстрация';
  return isFilmOn ? 'идёт совместный просмотр' : 'демонстрация или совместный просмотр';
}

interface StageChooserProps {
  /** The button with what it opens. */
  place: RefObject<HTMLElement | null>;
  isSharing: boolean;
  onShow: () => void;
  onClose: () => void;
  children: ReactNode;
}

function StageChooser({ place, isSharing, onShow, onClose, children }: StageChooserProps) {
  useEscape(onClose);
  useClosingPress(place, onClose);
  const canShare = detectPlatform() !== 'android' && canCaptureScreen();
  return (
    <fieldset className="stage-chooser" aria-label="Выбор экрана">
      <Choice
        icon={isSharing ? 'screen-stop' : 'screen-share'}
        name={isSharing ? 'Демонстрация идёт' : 'Демонстрация'}
        about={shareText(canShare, isSharing)}
        aria-label={isSharing ? 'Сменить экран или остановить показ' : 'Демонстрация'}
        title={canShare ? 'Показать свой экран' : 'Показать свой экран с телефона пока нельзя'}
        aria-pressed={isSharing}
        disabled={!canShare}
        onClick={onShow}
      />
      {children}
    </fieldset>
  );
}

function shareText(canShare: boolean, isSharing: boolean): string {
  if (!canShare) return 'Только с компьютера';
  return isSharing ? 'Сменить или остановить' : 'Показать свой экран';
}

interface ChoiceProps extends ComponentProps<'button'> {
  icon: IconName;
  name: string;
  about: string;
}

function Choice({ icon, name, about, ...button }: ChoiceProps) {
  return (
    <button type="button" {...button}>
      <Icon name={icon} size={26} />
      <span>
        <b>{name}</b>
        <small>{about}</small>
      </span>
    </button>
  );
}
