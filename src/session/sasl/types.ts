export interface SaslCredentials {
  username: string;
  password: string;
}

/** One exchange. The client speaks first in all of them. */
export interface SaslMechanism {
  readonly name: string;
  /** The next message to the server. */
  response(credentials: SaslCredentials): string | Promise<string>;
  challenge(text: string): void;
  /** The server reports success, perhaps with a last message. Throws when it isn't believed. */
  finish(text: string | null): void;
}

/** The server refused the login, or could not prove that it knows the password too. */
export class SaslError extends Error {
  override readonly name = 'SASLError';

  constructor(
    readonly condition: string,
    message: string = condition,
  ) {
    super(message);
  }
}
