import { create } from 'zustand';

interface Question {
  /** The first line is the question itself. */
  text: string;
  /** What the button that agrees is called. */
  action: string;
  answer: (isYes: boolean) => void;
}

/** The page asks one question at a time. */
export const useQuestion = create<{ question: Question | null }>(() => ({ question: null }));

/** Asks before something that can't be undone. False when the user doesn't want it. */
export function askFirst(text: string, action: string): Promise<boolean> {
  dismissQuestion();
  return new Promise((resolve) => {
    const answer = (isYes: boolean) => {
      useQuestion.setState({ question: null });
      resolve(isYes);
    };
    useQuestion.setState({ question: { text, action, answer } });
  });
}

export function dismissQuestion(): void {
  useQuestion.getState().question?.answer(false);
}
