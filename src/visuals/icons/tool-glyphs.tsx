/** Switches, tools, files and signs. */
export const TOOL_GLYPHS = {
  power: (
    <>
      <path d="M7.2 6.4A8.2 8.2 0 1 0 16.8 6.4" />
      <path className="ic-acc-s" d="M12 3.4V11.4" />
    </>
  ),
  settings: (
    <>
      <path d="M3.2 5.6H20.8M3.2 12H20.8M3.2 18.4H20.8" />
      <path className="ic-knob" d="M13.8 3.6H17.4V7.6H13.8ZM11 16.4H14.6V20.4H11Z" />
      <path className="ic-acc" d="M5.4 9.2H9.8V14.8H5.4Z" />
    </>
  ),
  search: (
    <>
      <circle cx="10.2" cy="10.2" r="6.8" />
      <path d="M15.2 15.2L20.6 20.6" />
      <circle className="ic-acc" cx="8.4" cy="8.4" r="1.7" />
    </>
  ),
  more: (
    <>
      <path className="ic-fill" d="M2.8 10.2H6.4V13.8H2.8ZM17.6 10.2H21.2V13.8H17.6Z" />
      <path className="ic-acc" d="M10.2 10.2H13.8V13.8H10.2Z" />
    </>
  ),
  lock: (
    <>
      <path d="M4.6 10.6H19.4V20.6H4.6ZM7.8 10.6V7.4A4.2 4.2 0 0 1 16.2 7.4V10.6" />
      <path className="ic-acc" d="M11 13.4H13V17.8H11Z" />
    </>
  ),
  unlock: (
    <>
      <path d="M2.8 10.6H15.8V20.6H2.8ZM12.6 10.6V7.4A4.2 4.2 0 0 1 21 7.4V9.8" />
      <path className="ic-acc" d="M8.3 13.4H10.3V17.8H8.3Z" />
    </>
  ),
  eye: (
    <>
      <path d="M2.8 12C5.2 7.8 8.2 5.6 12 5.6S18.8 7.8 21.2 12C18.8 16.2 15.8 18.4 12 18.4S5.2 16.2 2.8 12Z" />
      <circle cx="12" cy="12" r="3.5" />
      <circle className="ic-acc" cx="12" cy="12" r="1.6" />
    </>
  ),
  download: (
    <>
      <path d="M12 3.4V15M6.6 10L12 15.4L17.4 10" />
      <path className="ic-acc-s" d="M4.4 20.2H19.6" />
    </>
  ),
  'arrow-down': <path d="M12 4V19.4M5.4 13.2L12 19.8L18.6 13.2" />,
  'arrow-up': <path d="M12 20V4.6M5.4 10.8L12 4.2L18.6 10.8" />,
  'arrow-left': <path d="M20 12H4.6M10.8 5.4L4.2 12L10.8 18.6" />,
  refresh: (
    <path d="M4 11A8.1 8.1 0 0 1 18.6 7.2M19.4 3.2V7.8H14.8M20 13A8.1 8.1 0 0 1 5.4 16.8M4.6 20.8V16.2H9.2" />
  ),
  warning: (
    <>
      <path d="M12 3.8L21 19.8H3ZM12 9.8V13.4" />
      <path className="ic-acc" d="M10.9 15.4H13.1V17.6H10.9Z" />
    </>
  ),
  bug: (
    <>
      <ellipse cx="12" cy="13.8" rx="4.8" ry="6.6" />
      <path d="M9.8 7.4L8 3.8M14.2 7.4L16 3.8M7.4 11L3.4 8.8M7 14.4H2.8M7.8 17.6L4.2 20.4M16.6 11L20.6 8.8M17 14.4H21.2M16.2 17.6L19.8 20.4" />
      <path className="ic-acc-s" d="M12 10.6V17" />
    </>
  ),
  wrench: (
    <>
      <path d="M17.8 3.5L13.8 7.5L16.5 10.2L20.5 6.2A5.4 5.4 0 0 1 14 13.6L7 20.5L3.5 17L10.4 10A5.4 5.4 0 0 1 17.8 3.5Z" />
      <path className="ic-acc" d="M7.6 14.8L9.2 16.4L7.6 18L6 16.4Z" />
    </>
  ),
  file: (
    <>
      <path className="ic-acc" d="M13.4 2.8V8.6H19.2Z" />
      <path d="M13.4 2.8H4.8V21.2H19.2V8.6ZM8.6 12.6H15.4M8.6 16.6H15.4" />
    </>
  ),
  notes: (
    <>
      <path d="M5.6 3.2H20V20.8H5.6ZM3.4 7.6H7.4M3.4 12H7.4M3.4 16.4H7.4" />
      <path d="M16 8.2L11.6 15.8" />
      <circle className="ic-fill" cx="16" cy="8.2" r="1.9" />
      <circle className="ic-acc" cx="11.6" cy="15.8" r="1.9" />
    </>
  ),
  log: (
    <>
      <path d="M10 5.6H20.4M10 12H20.4M10 18.4H20.4" />
      <path className="ic-fill" d="M3.2 10.4H6.4V13.6H3.2ZM3.2 16.8H6.4V20H3.2Z" />
      <path className="ic-acc" d="M3.2 4H6.4V7.2H3.2Z" />
    </>
  ),
};
