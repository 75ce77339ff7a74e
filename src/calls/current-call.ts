import type { ComponentType } from 'react';

interface CurrentCall {
  /** Draws the running call, minimised or not, and nothing without one. */
  Window: ComponentType;
  isPresent(): boolean;
  isInFront(): boolean;
  minimize(): void;
  /** Calls back whenever a call begins or ends; gives the end of that. */
  onChange(listener: () => void): () => void;
}

/** Nobody can call yet, so there never is one. */
export const currentCall: CurrentCall = {
  Window: () => null,
  isPresent: () => false,
  isInFront: () => false,
  minimize() {},
  onChange: () => () => {},
};
