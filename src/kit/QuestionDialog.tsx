import { Button } from './Button';
import { ModalCard } from './ModalCard';
import { dismissQuestion, useQuestion } from './question';
import './QuestionDialog.css';

/** Draws the question that waits for an answer. The shell mounts it once. */
export function QuestionHost() {
  const question = useQuestion((state) => state.question);
  if (!question) return null;
  const [title = '', ...details] = question.text.split('\n');
  return (
    <ModalCard key={question.text} label={title} className="question" onClose={dismissQuestion}>
      <h2>{title}</h2>
      <p>{details.join('\n').trim()}</p>
      <div className="modal-actions">
        <Button data-first-focus onClick={dismissQuestion}>
          Отмена
        </Button>
        <Button
          kind={question.isDangerous ? 'danger' : 'primary'}
          onClick={() => question.answer(true)}
        >
          {question.action}
        </Button>
      </div>
    </ModalCard>
  );
}
