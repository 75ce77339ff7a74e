/** Takes an invitation to a cabin, also a copy of one that an own device has sent. */
export function handleEncryptedRoomInvite(
  _text: string,
  _from: string,
  _to: string,
  _historyReplay: boolean,
): void {}
