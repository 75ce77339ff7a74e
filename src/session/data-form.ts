import { NS, type XmlElement, xml } from '../chats/stanza';

/** A filled-in form of the given type. Fields without a value are left out. */
export function submittedForm(
  formType: string,
  values: Readonly<Record<string, string | undefined>>,
): XmlElement {
  const field = (name: string, value: string, type?: string) =>
    xml('field', { var: name, type }, xml('value', null, value));
  return xml(
    'x',
    { xmlns: NS.DATA_FORMS, type: 'submit' },
    field('FORM_TYPE', formType, 'hidden'),
    Object.entries(values).map(([name, value]) => value !== undefined && field(name, value)),
  );
}
