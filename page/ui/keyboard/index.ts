/**
 * Who has the keyboard, and who gets it next. What to call on `KeyboardOwner` goes by what has happened:
 *
 * | what has happened                                           | what to call                                             |
 * | ----------------------------------------------------------- | -------------------------------------------------------- |
 * | there is a new place on the page that can have the keyboard | `addTarget`, once; it goes with its owner                |
 * | that has come into use                                      | `enter`                                                  |
 * | the person has closed or finished what they were in         | `leave`                                                  |
 * | somebody else has taken it away                             | `withdraw`                                               |
 * | the person has given a command, and the answer may be late  | `claim`, and ask the claim before anything opens         |
 * | something is waited for that leaves the keyboard alone      | `untouched`, and ask it before anything moves            |
 * | the person has pressed something that is not on the page    | `goElsewhere`                                            |
 * | something takes the focus that nobody has pressed           | `mayMove`, and only if that is true                      |
 * | a dialog wants to come that nobody has asked for            | `pause`, and `cdkFocusInitial` on what is no button      |
 * | a key writes nothing, and may be meant for you              | `addShortcut`, once                                      |
 */
export { type FocusTarget, KeyboardOwner } from './keyboard-owner';
export { isCharacter, isInTextEntry, isLetter, isShortcut, writes } from './keys';
export { ShortcutRank } from './shortcuts';
