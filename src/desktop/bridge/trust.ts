/** Who may send named messages. Reading a page or a frame that has gone throws, and such a sender is not trusted. */
import { BrowserWindow, type IpcMainInvokeEvent } from 'electron';
import { getServerPort } from '../../platform/ports.ts';
import { LOCAL_HOST_NAMES, parseUrl } from '../../rules/allowed-urls.ts';
import { holds } from '../../rules/errors.ts';
import { isOneOf } from '../../rules/fields.ts';
import { liveMainWindow } from '../windows/current.ts';

type Message = Pick<IpcMainInvokeEvent, 'sender' | 'senderFrame'>;

/** Only the document that the main window holds now, and only while it is a loopback page of the main listener. */
export function isTrustedMainWindowSender(message: Message): boolean {
  return holds(() => {
    if (!isFromMainWindow(message) || !isCurrentRendererFrame(message)) return false;
    const frameUrl = message.senderFrame?.url;
    return isTrustedLoopbackUrl(message.sender.getURL()) && (frameUrl === undefined || isTrustedLoopbackUrl(frameUrl));
  });
}

/** False for an embedded frame, and for the frame of a document that has since been replaced. */
export function isCurrentRendererFrame(message: Message): boolean {
  return holds(() => {
    const { senderFrame } = message;
    const { mainFrame } = message.sender;
    if (!senderFrame || senderFrame.detached || mainFrame.detached) return false;
    return typeof senderFrame.frameToken === 'string' && senderFrame.frameToken === mainFrame.frameToken;
  });
}

/** The looser rule, for registering a nonce only: every page of this machine, whatever its port or window. */
export function isTrustedSender({ sender }: Message): boolean {
  return holds(() => isOneOf(['localhost', '127.0.0.1'], plainHttpUrl(sender.getURL())?.hostname));
}

/** The bridge script runs before its page's address is committed. */
export function isEarlyMainWindowSender(message: Message): boolean {
  return holds(() => isOneOf(['', 'about:blank'], message.sender.getURL()) && isFromMainWindow(message));
}

function isFromMainWindow({ sender }: Message): boolean {
  const window = liveMainWindow();
  return window !== null && BrowserWindow.fromWebContents(sender) === window;
}

function isTrustedLoopbackUrl(address: string): boolean {
  const url = plainHttpUrl(address);
  return url !== null && Number(url.port || 80) === getServerPort() && LOCAL_HOST_NAMES.includes(url.hostname);
}

function plainHttpUrl(address: string): URL | null {
  const url = parseUrl(address);
  return url?.protocol === 'http:' && !url.username && !url.password ? url : null;
}
