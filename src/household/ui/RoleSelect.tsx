/*
 * Lets the user pick one of four roles for a device; the value shown is read from the shared
 * roles, and a choice goes to assignRole through report.
 */
import { Select } from '../../kit/Select';
import { assignRole, ROLE_LABELS, roleOf } from '../roles';
import type { RoomRole } from '../types';
import { report } from './report';
import { useRooms } from './use-rooms';

/**
 * Sets the order of the options; their names are looked up in ROLE_LABELS.
 */
const ROLE_ORDER: readonly RoomRole[] = ['owner', 'adult', 'child', 'guest'];
const ROLES = ROLE_ORDER.map((id) => ({ id, name: ROLE_LABELS[id] }));

/** Gives a device of the household its role. */
export function RoleSelect({ label, deviceId }: { label: string; deviceId: string }) {
  const { roles } = useRooms('roles');
  return (
    <Select
      label={label}
      options={ROLES}
      value={roleOf(roles, deviceId)}
      onChange={(role) => void report(assignRole(deviceId, role), 'Роль сохранена.')}
    />
  );
}
