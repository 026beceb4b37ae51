<?xml version="1.0" encoding="UTF-8"?>
<!-- Metadata for others: without what tells where things lie on the sender's machine. Texts, attributes and comments
     that name a file, a folder, a login or a connection are left out; everything else stays as it is. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:output method="xml" encoding="UTF-8"/>

  <xsl:template match="*">
    <xsl:copy><xsl:apply-templates select="@* | node()"/></xsl:copy>
  </xsl:template>

  <xsl:template match="@* | text() | comment() | processing-instruction()">
    <xsl:variable name="tells"><xsl:call-template name="tellsPlace"/></xsl:variable>
    <xsl:if test="$tells = ''"><xsl:copy/></xsl:if>
  </xsl:template>

  <xsl:template name="tellsPlace">
    <xsl:variable name="small" select="translate(., 'ABCDEFGHIJKLMNOPQRSTUVWXYZ', 'abcdefghijklmnopqrstuvwxyz')"/>
    <xsl:choose>
      <!-- A picture as text, "/9j/4AAQ…", has slashes too. No path is so long without other signs. -->
      <xsl:when test="string-length($small) &gt; 1000 and
                      translate($small, 'abcdefghijklmnopqrstuvwxyz0123456789+/=&#9;&#10;&#13;', '') = ''"/>
      <xsl:when test="contains($small, ':\') or contains($small, '\\') or contains($small, 'file:/')">yes</xsl:when>
      <xsl:when test="contains($small, 'password=') or contains($small, 'token=') or contains($small, 'server=') or
                      contains($small, 'instance=') or contains($small, 'dbclient=')">yes</xsl:when>
      <xsl:otherwise>
        <xsl:call-template name="hasPath">
          <xsl:with-param name="words" select="concat(' ', translate(translate($small, &quot;'&quot;, ' '),
              '&quot;&#9;&#10;&#13;=(),;[]&gt;', '            '))"/>
        </xsl:call-template>
        <xsl:call-template name="hasPath">
          <xsl:with-param name="words" select="$small"/>
          <xsl:with-param name="before" select="':/'"/>
          <xsl:with-param name="harmless" select="'/'"/>
        </xsl:call-template>
      </xsl:otherwise>
    </xsl:choose>
  </xsl:template>

  <!-- A word that begins with a slash and has another one is a path; "and /or" and web addresses are none. -->
  <xsl:template name="hasPath">
    <xsl:param name="words"/>
    <xsl:param name="before" select="' /'"/>
    <xsl:param name="harmless" select="' '"/>
    <xsl:variable name="rest" select="substring-after($words, $before)"/>
    <xsl:choose>
      <xsl:when test="$rest = ''"/>
      <xsl:when test="starts-with($rest, $harmless) or not(contains(substring-before(concat($rest, ' '), ' '), '/'))">
        <xsl:call-template name="hasPath">
          <xsl:with-param name="words" select="$rest"/>
          <xsl:with-param name="before" select="$before"/>
          <xsl:with-param name="harmless" select="$harmless"/>
        </xsl:call-template>
      </xsl:when>
      <xsl:otherwise>yes</xsl:otherwise>
    </xsl:choose>
  </xsl:template>
</xsl:stylesheet>
