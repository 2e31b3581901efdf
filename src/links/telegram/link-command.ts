import { fieldsOf, isList, toNumber, toText, trimmedText } from '../../rules/fields.ts';

const LINK_COMMAND = /^\/link(?:@\w+)?\s+(\d+)$/;

interface Group {
  id: string;
  title: string;
}

/** The group that posted the code most recently, followed through a later upgrade to a supergroup. */
export function pickGroupWithLinkCode(updates: unknown, linkCode: string): Group | null {
  const inOrder = (isList(updates) ? updates : [])
    .map(fieldsOf)
    .sort((a, b) => toNumber(a.update_id) - toNumber(b.update_id));
  let pick: Group | undefined;
  for (const { message } of inOrder) {
    const { chat, text, migrate_to_chat_id } = fieldsOf(message);
    const { id, type, title } = fieldsOf(chat);
    if (type !== 'group' && type !== 'supergroup') continue;
    if (migrate_to_chat_id) {
      if (pick?.id === toText(id)) pick.id = toText(migrate_to_chat_id);
    } else if (LINK_COMMAND.exec(trimmedText(text))?.[1] === linkCode) {
      pick = { id: toText(id), title: toText(title || id) };
    }
  }
  return pick ?? null;
}
