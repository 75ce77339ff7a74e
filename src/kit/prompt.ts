import { create } from 'zustand';

export interface PromptRequest {
  title: string;
  initial?: string;
  placeholder?: string;
  multiline?: boolean;
  submitLabel?: string;
  /** Gets the trimmed text, which is never empty. */
  onSubmit: (text: string) => void;
}

/** The page has one text prompt; its number tells a new request from the one it replaces. */
export const usePrompt = create<{ request: PromptRequest | null; number: number }>(() => ({
  request: null,
  number: 0,
}));

export function showPrompt(request: PromptRequest): void {
  usePrompt.setState(({ number }) => ({ request, number: number + 1 }));
}

export function closePrompt(): void {
  usePrompt.setState({ request: null });
}
