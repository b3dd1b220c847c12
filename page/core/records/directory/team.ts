export interface TeamRecord {
  id: string;
  teamId: string;
  teamName: string;
  code?: string;
  description?: string;
  createdBy?: string;
  createdAt?: string;
  updatedBy?: string;
  updatedAt?: string;
  admins?: string[];
  tagList?: string[];
}

export interface TeamMemberRecord {
  /** See `teamMemberId`. */
  id: string;
  teamId: string;
  linkId: string;
  userRole: string;
}

export function teamMemberId(teamId: string, linkId: string): string {
  return `${teamId}_${linkId}`;
}
