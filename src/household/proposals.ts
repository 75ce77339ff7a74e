/*
 * Keeps the links people propose and the votes for them, both in the shared store. The two
 * commands answer with a refusal while no cabin is open, while `setVote` and `rankProposals` work
 * on what they are given and leave it unchanged. Votes are kept apart from the proposals, as lists
 * of voters under the proposal's id, and meet them again only in the ranking.
 */
import { ownValue } from '../common/record';
import { DONE, NOT_ACTIVE, type RoomsResult, refusal } from './result';
import { recogniseShareLink } from './share-links';
import { newRoomsId, roomsStore } from './store';
import type { LinkProposal, ProposalVotes } from './types';

const MAX_PROPOSALS = 10;
const MAX_VOTED_PROPOSALS = 50;

/** Shows the others what one could listen to or watch. */
export function proposeLink(text: string): RoomsResult {
  const { channelId, proposals, displayName } = roomsStore.getState();
  if (channelId === null) return NOT_ACTIVE;
  const item = recogniseShareLink(text);
  if (!item) return refusal('Это не ссылка «Поделиться» из поддерживаемого сервиса.');
  const proposal = { ...item, id: newRoomsId(), fromName: `${displayName} (вы)`, at: Date.now() };
  roomsStore.setState({ proposals: [proposal, ...proposals].slice(0, MAX_PROPOSALS) });
  return DONE;
}

export function voteProposal(proposalId: string, isOn: boolean): RoomsResult {
  const { channelId, votes, selfId } = roomsStore.getState();
  if (channelId === null) return NOT_ACTIVE;
  roomsStore.setState({ votes: setVote(votes, proposalId, selfId, isOn) });
  return DONE;
}

/**
 * Hands back the very same object when the vote changes nothing, so a repeated vote can be told by
 * identity.
 */
export function setVote(
  votes: ProposalVotes,
  proposalId: string,
  voterId: string,
  isOn: boolean,
): ProposalVotes {
  const voters = ownValue(votes, proposalId) ?? [];
  if (voters.includes(voterId) === isOn) return votes;
  const changed = isOn ? [...voters, voterId] : voters.filter((id) => id !== voterId);
  // A proposal that already has votes keeps its place among the keys and a new one goes last. The
  // cut below therefore drops those voted for earliest: with p1 to p51, p1 goes. Lists left empty
  // are dropped first and take up no room.
  const entries = Object.entries({ ...votes, [proposalId]: changed });
  return Object.fromEntries(
    entries.filter(([, { length }]) => length > 0).slice(-MAX_VOTED_PROPOSALS),
  );
}

/** The most wanted first, and of those the newest. */
export function rankProposals(proposals: readonly LinkProposal[], votes: ProposalVotes) {
  const count = ({ id }: LinkProposal) => ownValue(votes, id)?.length ?? 0;
  return proposals.toSorted((a, b) => count(b) - count(a) || b.at - a.at);
}
