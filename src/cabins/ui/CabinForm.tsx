import { type FormEvent, useRef, useState } from 'react';
import type { BareJid } from '../../common/jid';
import { Button } from '../../kit/Button';
import { useBorrowedFocus, useEscape } from '../../kit/overlay';
import { TextField } from '../../kit/TextField';
import { cabinDirectory } from '../directory/directory';
import { isCabinPin } from '../directory/rooms';
import { attempt } from './attempt';
import { CabinAccessList } from './CabinAccessList';
import { useOwnPeople } from './own-people';
import './CabinForm.css';

const NOBODY_TO_ASK = 'В списке контактов никого с подпиской. Каюту пока видите только вы.';

/** A cabin that the user is about to make. */
export interface CabinDraft {
  isOpen: boolean;
  name: string;
  pin: string;
  /** Who shall see it. */
  see: readonly BareJid[];
}

export const NEW_CABIN: CabinDraft = { isOpen: false, name: 'Гостиная', pin: '', see: [] };

interface CabinFormProps {
  draft: CabinDraft;
  onChange: (change: Partial<CabinDraft>) => void;
}

export function CabinForm({ draft: { name, pin, see }, onChange }: CabinFormProps) {
  const people = useOwnPeople();
  const [isBusy, setBusy] = useState(false);
  const formRef = useRef<HTMLFormElement>(null);
  useEscape(() => onChange({ isOpen: false }));
  useBorrowedFocus(formRef, focusName);

  async function create(event: FormEvent) {
    event.preventDefault();
    setBusy(true);
    await attempt(async () => {
      const room = await cabinDirectory.create(name.trim(), { ...(pin && { pin }), see });
      if (room) onChange({ isOpen: false, pin: '', see: [] });
    });
    setBusy(false);
  }

  return (
    <form ref={formRef} className="cabin-form" aria-label="Новая каюта" onSubmit={create}>
      <TextField
        caption="Название"
        value={name}
        onChange={({ target }) => onChange({ name: target.value })}
      />
      <TextField
        caption="Пинкод, если нужен"
        inputMode="numeric"
        autoComplete="off"
        placeholder="4 цифры"
        value={pin}
        onChange={({ target }) => onChange({ pin: target.value.replace(/\D/g, '').slice(0, 4) })}
      />
      <CabinAccessList
        people={people}
        granted={see}
        emptyText={NOBODY_TO_ASK}
        onToggle={({ jid }, isGranted) =>
          onChange({ see: isGranted ? [...see, jid] : see.filter((other) => other !== jid) })
        }
      />
      <Button
        type="submit"
        kind="primary"
        disabled={isBusy || name.trim() === '' || (pin !== '' && !isCabinPin(pin))}
      >
        {isBusy ? 'Создаём…' : 'Создать'}
      </Button>
    </form>
  );
}

function focusName(form: HTMLElement): void {
  form.querySelector('input')?.select();
}
