/*
 * Picks a fixed reply by the kind of message: a file, a greeting, a question or a statement.
 */
import { MessageContentType, type RelayJson } from '@core/records';

const TO_QUESTIONS = ['Good question. Let me check and get back to you.', 'I think so, yes.', 'Not sure yet. Ask me tomorrow?'];
const TO_STATEMENTS = ['Sounds good to me.', 'Got it, thanks!', 'That makes sense 👍', 'Noted. I will have a look later today.'];

/** An answer to a message that is none of the words. */
export function smallTalk({ contentType, msg, senderName = '', sequenceId }: RelayJson): string {
  if (contentType !== MessageContentType.text) return 'Thanks, it has arrived.';
  if (/^(hi|hello|hey|good (morning|evening))\b/i.test(msg)) {
    return `Hello ${senderName.split(' ')[0]}! Write "help" to see what I can do.`;
  }
  const answers = msg.trim().endsWith('?') ? TO_QUESTIONS : TO_STATEMENTS;
  // Halved so that ids rising by two still step through the list: for statements, 6 gives index 3
  // and 8 gives index 0.
  return answers[Math.floor(sequenceId / 2) % answers.length];
}
