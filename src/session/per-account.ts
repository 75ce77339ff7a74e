import { accountEpoch } from './guard';

/**
 * State that belongs to one account: made at its first use and gone with the account, so that no
 * reset can forget it.
 */
export function perAccount<State>(create: () => State): () => State {
  let madeIn: number | null = null;
  let state = create();
  return () => {
    const epoch = accountEpoch();
    if (madeIn !== null && madeIn !== epoch) state = create();
    madeIn = epoch;
    return state;
  };
}
