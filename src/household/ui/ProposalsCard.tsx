/*
 * Takes links that people propose and lists them by votes, each with a button to vote and one to
 * open it. Proposals and votes are kept apart in the store: rankProposals needs both for the
 * order, and each row gets the voters found under its proposal's id. The actions go through
 * report, and nothing is changed locally, so the list follows the store.
 */
import { ownValue } from '../../common/record';
import { Button } from '../../kit/Button';
import { openProposal } from '../absent';
import { proposeLink, rankProposals, voteProposal } from '../proposals';
import type { LinkProposal, SharedItem } from '../types';
import { Card } from './Card';
import { FieldForm } from './FieldForm';
import { report } from './report';
import { useRooms } from './use-rooms';
import './ProposalsCard.css';

/**
 * Keyed by the kinds of SharedItem, so a new kind does not compile until it has a label.
 */
const PROPOSAL_KIND_LABELS: Readonly<Record<SharedItem['kind'], string>> = {
  music: 'Трек',
  video: 'Видео',
  stream: 'Трансляция',
};

/** What people would like to hear or see, the most wanted first. */
export function ProposalsCard() {
  // A proposal may have no entry in votes; its voters are then an empty list, and the button reads
  // '+0'.
  const { proposals, votes } = useRooms('proposals', 'votes');
  return (
    <Card title="Предложить по ссылке">
      <FieldForm
        label="Ссылка «Поделиться»"
        placeholder="Ссылка «Поделиться»"
        action="Предложить"
        isNew
        onSubmit={(text) => report(proposeLink(text))}
      />
      {proposals.length === 0 ? (
        <p className="rooms-note">
          Предложения видят все в каюте. Открываются во внешнем приложении; «+» – голос за, наверху
          самые желанные.
        </p>
      ) : (
        <ul className="rooms-proposals">
          {rankProposals(proposals, votes).map((proposal) => (
            <Proposal
              key={proposal.id}
              proposal={proposal}
              voters={ownValue(votes, proposal.id) ?? []}
            />
          ))}
        </ul>
      )}
    </Card>
  );
}

interface ProposalProps {
  proposal: LinkProposal;
  voters: readonly string[];
}

function Proposal({ proposal: { id, kind, itemId, fromName, url }, voters }: ProposalProps) {
  const { selfId } = useRooms('selfId');
  // The button sends the opposite of this. With voters 'a' and 'b' and selfId 'b' it shows +2 as
  // pressed, and a press sends false to take the vote back.
  const isOwnVote = voters.includes(selfId);
  const label = PROPOSAL_KIND_LABELS[kind];
  return (
    <li>
      <Button
        aria-pressed={isOwnVote}
        aria-label={`${isOwnVote ? 'Убрать голос' : 'Голос за'}: ${label} от ${fromName}`}
        onClick={() => void report(voteProposal(id, !isOwnVote))}
      >
        +{voters.length}
      </Button>
      <span>
        <b>{label}</b>
        {itemId && ` · ${itemId}`}
        <small>от {fromName}</small>
      </span>
      <Button onClick={() => void report(openProposal(url))}>Открыть</Button>
    </li>
  );
}
