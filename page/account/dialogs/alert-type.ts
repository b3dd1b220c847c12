/*
 * Turns a kind of alert into the words that its dialog shows. The alert dialog calls `alertText`
 * inside a computed signal, so the words follow the file name and the seconds left while it is
 * open. The function keeps nothing between calls.
 */
import { SMALL_GROUP_CAPACITY } from '@core/records';

/**
 * The values do more than name a kind: `AccountDialogs` builds overlay ids from them, such as
 * "alert-request-limit", and the dialog sets them as a CSS class. They must stay distinct.
 */
export enum AlertType {
  tooManyItems = 'too-many-items',
  sessionTimeout = 'session-timeout',
  maximumAttempts = 'maximum-attempts',
  incorrectOtp = 'incorrect-otp',
  otpExpire = 'otp-expire',
  genericError = 'generic-error',
  requestLimit = 'request-limit',
  FileDownLoadError = 'file-download-error',
  ownerCantTakeLeave = 'owner-cant-take-leave',
  groupCapacity = 'group-capacity',
  serverError = 'server-error',
}

export const GROUP_CAPACITY_TEXT = `Maximum group capacity of ${SMALL_GROUP_CAPACITY} participants reached.`;

interface AlertText {
  title: string;
  /**
   * Each entry gets a block of its own, in this order. An empty list leaves the title alone.
   */
  lines: string[];
  /** "Ok" when left out. */
  button?: string;
}

export function alertText(type: AlertType, fileName: string, secondsLeft: number): AlertText {
  // The `Record` type makes the compiler ask for a text for each member of the enum. The table is
  // built anew at each call so that entries can take in the arguments.
  const texts: Record<AlertType, AlertText> = {
    [AlertType.tooManyItems]: { title: 'To Many Items Shared', lines: ["Can't share more than 30 items at a time."] },
    [AlertType.sessionTimeout]: { title: 'Session Time Out', lines: ['Your session timed out.', 'Please log in again.'] },
    [AlertType.maximumAttempts]: { title: 'Maximum Resend Limit Reached', lines: ['Please try again later.'] },
    [AlertType.incorrectOtp]: {
      title: 'Incorrect OTP',
      lines: ['The OTP you entered is not correct.', 'Please enter the correct OTP.'],
    },
    [AlertType.otpExpire]: { title: 'OTP Expired', lines: ['This OTP is no longer valid.', 'Please request a new one.'] },
    [AlertType.genericError]: { title: 'Error', lines: ['Oops, Something went wrong.', 'Please try again later.'] },
    [AlertType.requestLimit]: {
      title: 'OTP Validity Limit Exceeded',
      lines: [`Please try after ${secondsLeft} seconds for new OTP`],
    },
    [AlertType.FileDownLoadError]: { title: 'Error', lines: [`Failed to Download ${fileName}`] },
    [AlertType.ownerCantTakeLeave]: {
      title: 'Error',
      lines: ['You must transfer your ownership of this group to another member before leaving'],
    },
    [AlertType.groupCapacity]: { title: GROUP_CAPACITY_TEXT, lines: [], button: 'OK' },
    [AlertType.serverError]: {
      title: 'Server Connection Error',
      lines: ['Could not connect to server. Try again.'],
      button: 'Retry',
    },
  };
  return texts[type];
}
