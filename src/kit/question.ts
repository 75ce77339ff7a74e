import { create } from 'zustand';

interface Question {
  /** The first line is the question itself. */
  text: string;
  /** What the button that agrees is called. */
  action: string;
  /** Something ends or is lost by it. */
  isDangerous: boolean;
  answer: (isYes: boolean) => void;
}

/** The page asks one question at a time. */
export const useQuestion = create<{ question: Question | null }>(() => ({ question: null }));

/** Asks before something that can't be undone. False when the user doesn't want it. */
export function askFirst(text: string, action: string): Promise<boolean> {
  return ask(text, action, true);
}

/** Asks whether the user wants something that does no harm. */
export function offer(text: string, action: string): Promise<boolean> {
  return ask(text, action, false);
}

function ask(text: string, action: string, isDangerous: boolean): Promise<boolean> {
  dismissQuestion();
  return new Promise((resolve) => {
    const answer = (isYes: boolean) => {
      useQuestion.setState({ question: null });
      resolve(isYes);
    };
    useQuestion.setState({ question: { text, action, isDangerous, answer } });
  });
}

export function dismissQuestion(): void {
  useQuestion.getState().question?.answer(false);
}
