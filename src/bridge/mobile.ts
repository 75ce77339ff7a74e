/** What the Android shell's runtime puts on the page, as far as the client asks for it. */
export interface MobileRuntime {
  isNativePlatform(): boolean;
  getPlatform(): string;
}

/** Whether the page runs inside the Android shell; a runtime that fails to say so counts as no. */
export function isNativeAndroid(): boolean {
  try {
    const { orvantaMobile: runtime } = globalThis as { orvantaMobile?: MobileRuntime };
    return runtime?.isNativePlatform() === true && runtime.getPlatform() === 'android';
  } catch {
    return false;
  }
}
