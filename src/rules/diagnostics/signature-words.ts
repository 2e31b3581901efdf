/** Words that describe a failure and can name no guest, amount or place. */
export const SAFE_WORDS: ReadonlySet<string> = new Set(
  `a aborted all an and any app are at attempted available be been blank browser browsers busy by can canceled cancelled
  cannot check column columns completed compound configured connection constraint copy could database default denied
  desktop device did disabled disk do document duplicate empty error exists failed financial foreign found from group
  groups has having image in incomplete index internal into invalid is jobs key keys kitchen line lines locked malformed
  map mismatch more near network no not now null of offline on one only optional order orders out outside overlap payment
  permission physical placeholder placement print printed printer queries query queue range read readonly real receipt
  refused rejected rendered renderer rendering request row rows select semantic server source spooler stage storage such
  surface syntax table tables text than the this timed timeout to token too trigger unable unavailable unexpected unique
  unit unreachable unsupported use using validation value values view was webusb were with within`.split(/\s+/),
);

/** After one of these, an identifier names a part of the schema. */
export const SCHEMA_SLOT_INTRODUCERS: readonly string[] = ['table', 'column', 'index', 'view', 'trigger', 'constraint'];

/** After one of these, a dotted identifier names a part of the schema. */
export const SCHEMA_QUALIFIED_NAME_INTRODUCERS: readonly string[] = [...SCHEMA_SLOT_INTRODUCERS, 'failed'];

export const CLASS_PHRASE = {
  sqliteerror: 'The database rejected a request',
  typeerror: 'A value had the wrong type',
  rangeerror: 'A value was outside the allowed range',
  referenceerror: 'A required value was missing',
  syntaxerror: 'A value was malformed',
  urierror: 'An address was malformed',
  error: 'An unexpected problem occurred',
};
