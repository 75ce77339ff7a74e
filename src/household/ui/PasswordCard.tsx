/*
 * Shows either the password set on the cabin, with its end and a button to lift it, or a form that
 * sets a new one for a chosen term. Which of the two is drawn is worked out anew in each render,
 * and a ticker forces such renders, so that the card can change without any update of the store.
 */
import { useState } from 'react';
import { Button } from '../../kit/Button';
import { Choice } from '../../kit/Choice';
import {
  clearChannelPassword,
  hasChannelPassword,
  type PasswordPeriod,
  setChannelPassword,
} from '../passwords';
import { Card } from './Card';
import { FieldForm } from './FieldForm';
import { report } from './report';
import { useRooms, useTicker } from './use-rooms';

/** A password ends without any news. */
const LOOK_MS = 5000;

const TERMS: readonly { id: PasswordPeriod; name: string }[] = [
  { id: '1h', name: 'Час' },
  { id: '24h', name: 'Сутки' },
  { id: '7d', name: 'Неделя' },
];

/**
 * Worded to follow 'Пароль поставлен', where the names in TERMS would not fit. The Record type
 * makes a new period fail to compile until it has a phrase here; TERMS, a plain array, has no such
 * check.
 */
const PASSWORD_TERM_PHRASES: Readonly<Record<PasswordPeriod, string>> = {
  '1h': 'на час',
  '24h': 'на сутки',
  '7d': 'на неделю',
};

/**
 * Built once, since creating a formatter costs far more than using it. No time zone is given, so
 * it prints in that of the device.
 */
const expiry = new Intl.DateTimeFormat('ru-RU', {
  day: 'numeric',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
});

/** Who may come into the open cabin. */
export function PasswordCard({ channelId }: { channelId: string }) {
  const { passwords } = useRooms('passwords');
  const [term, setTerm] = useState<PasswordPeriod>('1h');
  useTicker(true, LOOK_MS);
  // An entry counts only while hasChannelPassword agrees, so one that is merely left in the map is
  // not shown. Without a valid entry this is undefined, which leads to the form.
  const known = hasChannelPassword(channelId) ? passwords[channelId] : undefined;
  return (
    <Card title="Пароль каюты">
      {known ? (
        <>
          <p>
            Действует до {expiry.format(known.expiresAt)}, поставил {known.setBy}.
          </p>
          <div className="rooms-buttons">
            <Button
              icon="unlock"
              onClick={() => void report(clearChannelPassword(), 'Пароль снят.')}
            >
              Снять пароль
            </Button>
          </div>
        </>
      ) : (
        <FieldForm
          label="Новый пароль"
          placeholder="Новый пароль"
          action="Поставить"
          isNew
          password="new-password"
          onSubmit={(password) =>
            report(
              setChannelPassword(password, term),
              `Пароль поставлен ${PASSWORD_TERM_PHRASES[term]}.`,
            )
          }
        >
          <Choice label="Срок" options={TERMS} value={term} onChange={setTerm} />
        </FieldForm>
      )}
      <p className="rooms-note">
        Пароль хранится как хеш с солью и расходится по устройствам семьи. Проверяет его устройство
        того, кто входит; сервер Dezad пока не проверяет. Кого позвали через «Позвать», входит без
        пароля.
      </p>
    </Card>
  );
}
