/**
 * Holds one shared drawing that Icon's base set offers under two names.
 */
export const FAN_GLYPH = (
  <>
    <path d="M3.2 10.2A12.4 12.4 0 0 1 20.8 10.2" />
    <path d="M12 19L3.2 10.2M12 19V6.6M12 19L20.8 10.2" />
    <circle className="ic-fill" cx="12" cy="19" r="2.2" />
  </>
);
