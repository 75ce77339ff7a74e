import { useState } from 'react';
import type { Person } from '../../cabins/ui/own-people';
import { Button } from '../../kit/Button';
import { ContactDevicesDialog } from '../../omemo/ContactDevicesDialog';
import { usePersonToCheck } from '../../omemo/devices-to-check';
import './UncheckedDevice.css';

/** Says why somebody may not be reached, and leads to what helps. */
export function UncheckedDevice({ person: { jid, name } }: { person: Person }) {
  const isUnchecked = usePersonToCheck([jid]) !== null;
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      {isUnchecked && (
        <div className="link-unchecked">
          <p>Есть и новое устройство. Связь с ним начнётся, когда вы сверите его отпечаток.</p>
          <Button onClick={() => setOpen(true)}>Сверить</Button>
        </div>
      )}
      {isOpen && <ContactDevicesDialog jid={jid} name={name} onClose={() => setOpen(false)} />}
    </>
  );
}
